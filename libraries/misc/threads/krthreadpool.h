// Threads that run queued tasks, for work that isn't a loop (see krparallelfor.h).
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "platform/os/krexport.h"

namespace kr::Thread {

class KR_EXPORT AbstractThreadPool {
 public:
  AbstractThreadPool() = default;
  AbstractThreadPool(const AbstractThreadPool&) = delete;
  AbstractThreadPool& operator=(const AbstractThreadPool&) = delete;

  // Queues a task, which must not throw; an empty function raises. Tasks start in the order of their queue
  // and may post others.
  virtual void Post(std::function<void()> task) = 0;
  // Returns when all tasks have ended. The pool runs none after that.
  virtual void Wait() = 0;
  virtual uint32_t GetThreadCount() = 0;
  // Without a Wait, tasks that haven't started are dropped.
  virtual ~AbstractThreadPool();
};

// One thread for each processor, or as many as the system gives.
KR_EXPORT std::unique_ptr<AbstractThreadPool> CreateDefaultThreadPool();

}  // namespace kr::Thread
