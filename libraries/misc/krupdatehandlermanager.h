// Where an operation gets its first progress executant from.
#pragma once

#include "misc/krupdatehandlerexecutant.h"

namespace interact {

// Holds an operation tree and its root executant. It must outlive the executants made from the root.
class KR_EXPORT krUpdateHandlerManager {
 public:
  explicit krUpdateHandlerManager(misc::krAutoPointer<krUpdateHandlerOperationTree> tree);
  krUpdateHandlerManager(const krUpdateHandlerManager&) = delete;
  krUpdateHandlerManager& operator=(const krUpdateHandlerManager&) = delete;
  virtual ~krUpdateHandlerManager();

  const misc::krAutoPointer<krUpdateHandlerExecutant>& GetRootExecutant();

  // A root executant for an operation without a host: it drops all reports and never cancels.
  static krUpdateHandlerExecutant CreateFakeRootExecutant(misc::krstring name);

 private:
  misc::krAutoPointer<krUpdateHandlerExecutant> root_;
  misc::krAutoPointer<krUpdateHandlerOperationTree> tree_;
  krOperationRegistry registry_;
  misc::krCriticalSection lock_;
};

}  // namespace interact
