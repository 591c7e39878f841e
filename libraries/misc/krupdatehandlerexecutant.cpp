/*
 * Carries a fraction from a nested executant up through its parents to the host. SetFraction feeds
 * ReportProgress, which maps the fraction to the parent's scale and calls the parent's
 * ReportProgress, until the executant without a parent hands it to the tree. On the way, an
 * executant with a registered name puts its own operation data in place of what came from below,
 * so the outermost registered one below the root reaches the host. The tree looks for an abort
 * before it passes progress on, and the exception unwinds through the whole chain.
 */
#include "misc/krupdatehandlerexecutant.h"

#include <atomic>

#include "misc/krexception.h"
#include "misc/kruserbreak.h"

namespace interact {

namespace {

constexpr double kSmallestReport = 0.01;

// A host may ask once to stop, as long as a key is held down. All threads have to hear it.
class StopKeeper : public krUpdateHandlerInterface {
 public:
  explicit StopKeeper(misc::krAutoPointer<krUpdateHandlerInterface> host) : host_(std::move(host)) {}

  void UpdateOperation(const krOperationProgressInfo& info, bool flag) override {
    host_->UpdateOperation(info, flag);
  }
  void SetProgress(double percent) override { host_->SetProgress(percent); }
  void SetProgressValue(const double& percent) override { host_->SetProgressValue(percent); }
  bool IsAbortRequested() override {
    // The flag stays set, so threads that ask later get true even if the host has changed its
    // answer. It is atomic because CheckAbort comes here without a lock.
    if (!isStopping_ && host_->IsAbortRequested()) isStopping_ = true;
    return isStopping_;
  }
  void BeginOperation(uint32_t operationId) override { host_->BeginOperation(operationId); }
  void ReportValue(uint64_t value) override { host_->ReportValue(value); }

 private:
  misc::krAutoPointer<krUpdateHandlerInterface> host_;
  std::atomic<bool> isStopping_ = false;
};

// The slack lets bounds pass that rounding has pushed out a little, such as 1.0000005. Start may
// equal end. NaN fails the comparisons and so raises too.
void RequireInterval(double start, double end) {
  constexpr double slack = 1e-6;
  const bool inside = start >= -slack && start <= 1 + slack && end >= -slack && end <= 1 + slack;
  if (!inside || start > end + slack)
    throw misc::krException(0, L"Invalid values for start and end of progress interval!");
}

}  // namespace

// Locks the source only, as no other thread can know the new registry yet. The copy gets a lock of
// its own.
krOperationRegistry::krOperationRegistry(const krOperationRegistry& other) {
  const misc::krCriticalSectionGuard guard(other.lock_);
  keys_ = other.keys_;
}

void krOperationRegistry::Add(const misc::krstring& name, uint64_t keys) {
  const misc::krCriticalSectionGuard guard(lock_);
  // A second call with the same name replaces the keys.
  keys_[name] = keys;
}

bool krOperationRegistry::Find(const misc::krstring& name, uint64_t& keys) const {
  const misc::krCriticalSectionGuard guard(lock_);
  const auto found = keys_.find(name);
  // Leaves keys untouched, so callers must look at the result first.
  if (found == keys_.end()) return false;
  keys = found->second;
  return true;
}

krUpdateHandlerExecutant::NodePointer krUpdateHandlerOperationTree::krUpdateHandlerOperationNode::AddChild(
    const misc::krstring& name) {
  const misc::krCriticalSectionGuard guard(lock_);
  children_.push_back(misc::MakeAutoPointer<krUpdateHandlerOperationNode>(name));
  return children_.back();
}

krUpdateHandlerOperationTree::krUpdateHandlerOperationTree(
    misc::krAutoPointer<krUpdateHandlerInterface> handler)
    : root_(misc::MakeAutoPointer<krUpdateHandlerOperationNode>(L"ROOT")) {
  // Without a handler, handler_ stays unset, which is what HasHandler tests before each call to
  // the host.
  if (handler.IsSet()) handler_ = misc::MakeAutoPointer<StopKeeper>(std::move(handler));
}

krUpdateHandlerOperationTree::~krUpdateHandlerOperationTree() = default;

// Takes no lock, so several threads may ask the host at once and needn't wait for a report in
// progress.
void krUpdateHandlerOperationTree::CheckAbort() {
  if (HasHandler() && handler_->IsAbortRequested()) throw krmiscException(kUserBreak);
}

void krUpdateHandlerOperationTree::BeginOperation(uint32_t operationId) {
  if (HasHandler()) handler_->BeginOperation(operationId);
}

void krUpdateHandlerOperationTree::ReportValue(uint64_t value) {
  if (HasHandler()) handler_->ReportValue(value);
}

void krUpdateHandlerOperationTree::ForwardProgress(const krProgressOperation& operation,
                                                   const krProgressValues& values, bool flag) {
  if (!HasHandler()) return;
  const misc::krCriticalSectionGuard guard(lock_);
  // Asked under the lock and before the host is called, so a report that finds a stop request
  // doesn't reach the host.
  CheckAbort();
  if (operation.end != 0.0) {
    // Cuts off rather than rounds: 0.578 gives 57, while SetProgress below gets 57.8.
    const auto percent = static_cast<int32_t>(values.operationFraction * 100);
    handler_->UpdateOperation(
        {operation.lowKey, operation.stepCount, values.currentStep, operation.highKey, percent}, flag);
  }
  handler_->SetProgress(values.overallFraction * 100.0);
}

// The current step counts from 1, or stays 0 for an operation without steps. The empty braces
// stand for the begun operations, since the state is filled by position.
krUpdateHandlerExecutant::krUpdateHandlerExecutant(const misc::krstring& name,
                                                   krUpdateHandlerOperationTree* tree,
                                                   krUpdateHandlerExecutant* parent, const NodePointer& node,
                                                   krOperationRegistry* registry, uint64_t stepCount,
                                                   double start, double end)
    : state_{name, tree, {}, parent, node, stepCount, start, end, stepCount != 0 ? 1u : 0u, registry, 0.0} {
  RequireInterval(start, end);
}

// The copy reports to the same parent and tree, but from here on counts steps, begun operations
// and the last fraction for itself.
krUpdateHandlerExecutant::krUpdateHandlerExecutant(const krUpdateHandlerExecutant& other)
    : state_(other.CopyState()) {}

krUpdateHandlerExecutant::~krUpdateHandlerExecutant() = default;

krUpdateHandlerExecutant::State krUpdateHandlerExecutant::CopyState() const {
  const misc::krCriticalSectionGuard guard(lock_);
  return state_;
}

void krUpdateHandlerExecutant::CheckAbort() {
  state_.tree->CheckAbort();
}

void krUpdateHandlerExecutant::BeginOperation(uint32_t operationId) {
  const misc::krCriticalSectionGuard guard(lock_);
  // The set belongs to this executant: a child starts with an empty one, so the same id begun
  // there is told to the host again.
  if (state_.begunOperations.insert(static_cast<int32_t>(operationId)).second)
    state_.tree->BeginOperation(operationId);
}

void krUpdateHandlerExecutant::ForwardValue(uint64_t value) {
  const misc::krCriticalSectionGuard guard(lock_);
  state_.tree->ReportValue(value);
}

void krUpdateHandlerExecutant::Step() {
  const misc::krCriticalSectionGuard guard(lock_);
  // Stops at the last step: with 3 steps the count goes 1, 2, 3, 3.
  if (state_.currentStep < state_.stepCount) ++state_.currentStep;
}

void krUpdateHandlerExecutant::SetStep(uint64_t step) {
  const misc::krCriticalSectionGuard guard(lock_);
  if (state_.currentStep <= state_.stepCount) state_.currentStep = step;
}

uint64_t krUpdateHandlerExecutant::GetCurrentStep() const {
  const misc::krCriticalSectionGuard guard(lock_);
  return state_.currentStep;
}

// The caller must hold lock_. After 0.20 was passed on, 0.205 is held back and 0.22 goes through.
// A fraction that falls is held back too, as the difference is negative.
bool krUpdateHandlerExecutant::Advance(double fraction) {
  if (fraction - state_.lastFraction < kSmallestReport) return false;
  state_.lastFraction = fraction;
  return true;
}

void krUpdateHandlerExecutant::SetFraction(double fraction) {
  if (!state_.tree->HasHandler()) return;
  const misc::krCriticalSectionGuard guard(lock_);
  // Comes before the test for growth, so that even a tiny advance can end the operation.
  CheckAbort();
  // 0 gets through here so that an executant without a parent can report its start; with a parent,
  // Advance holds it back. ReportProgress takes lock_ again on this thread, so the lock must allow
  // re-entry.
  if (fraction - state_.lastFraction < kSmallestReport && fraction != 0.0) return;
  ReportProgress({}, {state_.currentStep, fraction, fraction}, {});
}

// Locks are taken from the child to its parent to the tree, never the other way.
void krUpdateHandlerExecutant::ReportProgress(const krProgressOperation& operation,
                                              const krProgressValues& values, const misc::krstring& name) {
  if (!state_.tree->HasHandler()) return;
  const misc::krCriticalSectionGuard guard(lock_);
  if (!state_.parent) {
    state_.tree->ForwardProgress(operation, values, false);
    return;
  }
  const bool hasOperation = operation.end != 0.0;
  uint64_t keys;
  if (state_.registry->Find(state_.name, keys)) {
    // The overall fraction arrives on this executant's scale. The operation fraction does so only
    // without operation data; otherwise it belongs to the registered operation further down.
    const double fraction = hasOperation ? values.overallFraction : values.operationFraction;
    if (!Advance(fraction)) return;
    // Splits the keys: 0x0000000500000007 gives high key 5 and low key 7.
    const krProgressOperation own{static_cast<uint32_t>(keys >> 32), static_cast<uint32_t>(keys),
                                  state_.stepCount, state_.start, state_.end};
    // For an executant that covers 0.2 to 0.6 of its parent, fraction 0.5 is sent as 0.5 within
    // the operation and 0.2 + 0.4 * 0.5 = 0.4 overall.
    state_.parent->ReportProgress(own, {state_.currentStep, fraction, ToParentScale(values.overallFraction)},
                                  state_.name);
    return;
  }
  krProgressValues mapped = values;
  // With operation data, the operation fraction goes up unchanged and isn't thinned out again,
  // since the registered executant below has done that.
  if (!hasOperation) {
    if (!Advance(values.operationFraction)) return;
    mapped.operationFraction = ToParentScale(values.operationFraction);
  }
  mapped.overallFraction = ToParentScale(values.overallFraction);
  state_.parent->ReportProgress(operation, mapped, name);
}

misc::krAutoPointer<krUpdateHandlerExecutant> krUpdateHandlerExecutant::CreateChild(misc::krstring name,
                                                                                    uint64_t stepCount,
                                                                                    double start,
                                                                                    double end) {
  const misc::krCriticalSectionGuard guard(lock_);
  // A parent without a node gives children without nodes, which keeps the node tree from growing.
  const NodePointer node = state_.node.IsSet() ? state_.node->AddChild(name) : NodePointer();
  return misc::MakeAutoPointer<krUpdateHandlerExecutant>(name, state_.tree, this, node, state_.registry,
                                                         stepCount, start, end);
}

}  // namespace interact
