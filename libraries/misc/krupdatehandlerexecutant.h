// Progress and cancellation of long operations.
//
// Each operation reports its own progress from 0 to 1 to an executant, and gives each of its steps a child
// that covers a part of that scale. The executant at the top passes the overall progress to the host through
// the operation tree. Reports are thinned out: a child passes one on when it has grown by 0.01.
//
// A host that wants to stop makes the next report or CheckAbort throw krmiscException 6000, and all later
// ones: the next operation needs a new tree.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <vector>

#include "misc/krautopointer.h"
#include "misc/krcriticalsection.h"
#include "misc/krstring.h"
#include "misc/krupdatehandlerinterface.h"

namespace interact {

// What the host should learn about the operation that reports; all zero when there is nothing to tell.
struct krProgressOperation {
  uint32_t highKey = 0;
  uint32_t lowKey = 0;
  uint64_t stepCount = 0;
  double start = 0;
  double end = 0;  // 0 marks a record without information
};

struct krProgressValues {
  uint64_t currentStep;
  double operationFraction;
  double overallFraction;
};

// The operations that the host hears of by key, by the names of their executants.
class KR_EXPORT krOperationRegistry {
 public:
  krOperationRegistry() = default;
  krOperationRegistry(const krOperationRegistry& other);
  krOperationRegistry& operator=(const krOperationRegistry&) = delete;

  // The high key stands in the upper 32 bits.
  void Add(const misc::krstring& name, uint64_t keys);
  // Returns false for a name that isn't registered.
  bool Find(const misc::krstring& name, uint64_t& keys) const;

 private:
  mutable misc::krCriticalSection lock_;
  std::map<misc::krstring, uint64_t> keys_;
};

// Passes reports to the host's handler, progress from one thread at a time.
class KR_EXPORT krUpdateHandlerOperationTree {
 public:
  class krUpdateHandlerOperationNode {
   public:
    explicit krUpdateHandlerOperationNode(const misc::krstring& name) : name_(name) {}
    misc::krAutoPointer<krUpdateHandlerOperationNode> AddChild(const misc::krstring& name);

   private:
    misc::krstring name_;
    std::vector<misc::krAutoPointer<krUpdateHandlerOperationNode>> children_;
    misc::krCriticalSection lock_;
  };

  // Without a handler nobody hears of the reports, and they cost next to nothing.
  explicit krUpdateHandlerOperationTree(misc::krAutoPointer<krUpdateHandlerInterface> handler);
  virtual ~krUpdateHandlerOperationTree();

  void ForwardProgress(const krProgressOperation& operation, const krProgressValues& values, bool flag);
  void CheckAbort();
  void BeginOperation(uint32_t operationId);
  void ReportValue(uint64_t value);
  bool HasHandler() const { return handler_.IsSet(); }
  const misc::krAutoPointer<krUpdateHandlerOperationNode>& GetRootNode() const { return root_; }

 private:
  misc::krAutoPointer<krUpdateHandlerOperationNode> root_;
  misc::krAutoPointer<krUpdateHandlerInterface> handler_;
  misc::krCriticalSection lock_;
};

// The tree, the registry and the parent must outlive their executants. Threads that share one executant may
// all report to it, but parallel tasks should have one each.
class KR_EXPORT krUpdateHandlerExecutant {
 public:
  using NodePointer = misc::krAutoPointer<krUpdateHandlerOperationTree::krUpdateHandlerOperationNode>;

  // Start and end lie on the parent's scale, 0 to 1.
  krUpdateHandlerExecutant(const misc::krstring& name, krUpdateHandlerOperationTree* tree,
                           krUpdateHandlerExecutant* parent, const NodePointer& node,
                           krOperationRegistry* registry, uint64_t stepCount, double start, double end);
  krUpdateHandlerExecutant(const krUpdateHandlerExecutant& other);
  krUpdateHandlerExecutant& operator=(const krUpdateHandlerExecutant&) = delete;

  // Throws krmiscException 6000 when the host wants to stop.
  virtual void CheckAbort();
  // Tells the host once that the operation has begun.
  virtual void BeginOperation(uint32_t operationId);
  virtual void ForwardValue(uint64_t value);
  // These two only count; the next report takes the number along.
  virtual void Step();
  virtual void SetStep(uint64_t step);
  virtual void ReportProgress(const krProgressOperation& operation, const krProgressValues& values,
                              const misc::krstring& name);
  // The progress of this operation, 0 to 1. Checks for an abort at every call.
  virtual void SetFraction(double fraction);
  virtual ~krUpdateHandlerExecutant();
  // An executant for the step of this operation that covers start to end of its progress.
  virtual misc::krAutoPointer<krUpdateHandlerExecutant> CreateChild(misc::krstring name, uint64_t stepCount,
                                                                    double start, double end);

  uint64_t GetStepCount() const { return state_.stepCount; }
  uint64_t GetCurrentStep() const;

 private:
  struct State {
    misc::krstring name;
    krUpdateHandlerOperationTree* tree;
    std::set<int32_t> begunOperations;
    krUpdateHandlerExecutant* parent;
    NodePointer node;
    uint64_t stepCount;
    double start;
    double end;
    uint64_t currentStep;
    krOperationRegistry* registry;
    double lastFraction;
  };

  State CopyState() const;
  double ToParentScale(double fraction) const {
    return state_.start + (state_.end - state_.start) * fraction;
  }
  // Whether the progress has grown enough to be passed on; it is remembered then.
  bool Advance(double fraction);

  State state_;
  mutable misc::krCriticalSection lock_;
};

}  // namespace interact
