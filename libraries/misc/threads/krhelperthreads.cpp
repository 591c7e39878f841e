#include "misc/threads/krhelperthreads.h"

#include <omp.h>
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "misc/threads/krthreadutils.h"

namespace misc {

namespace {

struct Job {
  const std::function<void()>& work;
  int wanted;  // helpers that may still join
  std::atomic<int> active = 0;
  std::condition_variable idle{};
};

// Locks as soon as the condition is met, or else after a moment. Short loops often follow each other closely,
// and to sleep and wake takes longer than many a loop.
template <class Condition>
void LockWhen(std::unique_lock<std::mutex>& guard, Condition isMet) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(50);
  while (std::chrono::steady_clock::now() < end) {
    if (isMet() && guard.try_lock()) return;
    std::this_thread::yield();
  }
  guard.lock();
}

// The configured level; settings that can't be read don't stop a calculation.
int32_t GetPriority() {
  try {
    return krThreadUtils::GetCalculationThreadsPriority();
  } catch (...) {
    return 3;
  }
}

alignas(8) thread_local uint32_t helperNumber = 0;

class HelperThreads {
 public:
  explicit HelperThreads(int32_t priority) : priority_(priority) {}
  int32_t GetPriority() const { return priority_; }

  void Run(int helpers, const std::function<void()>& work) {
    Job job{work, helpers};
    {
      const std::lock_guard guard(lock_);
      StartThreads(helpers);
      jobs_.push_back(&job);
      isHelpWanted_ = true;
    }
    jobAdded_.notify_one();
    work();
    std::unique_lock guard(lock_);
    std::erase(jobs_, &job);
    isHelpWanted_ = FindJob() != nullptr;
    if (job.active == 0) return;
    guard.unlock();
    LockWhen(guard, [&] { return job.active == 0; });
    job.idle.wait(guard, [&] { return job.active == 0; });
  }

 private:
  // The work goes on with fewer threads when the system gives no more.
  void StartThreads(int count) {
    try {
      for (; started_ < count; ++started_) {
        std::thread([this, number = static_cast<uint32_t>(started_ + 1)] {
          helperNumber = number;
          Help();
        }).detach();
      }
    } catch (const std::system_error&) {
    }
  }

  Job* FindJob() const {
    const auto found =
        std::find_if(jobs_.begin(), jobs_.end(), [](const Job* job) { return job->wanted > 0; });
    return found == jobs_.end() ? nullptr : *found;
  }

  [[noreturn]] void Help() {
    krThreadUtils::TrySetThreadPriority(priority_);
    omp_set_max_active_levels(0);
    std::unique_lock guard(lock_);
    for (;;) {
      Job* job = nullptr;
      jobAdded_.wait(guard, [&] { return (job = FindJob()) != nullptr; });
      --job->wanted;
      ++job->active;
      // Each helper wakes the next one: the caller of a short loop doesn't spend its time on waking them all.
      isHelpWanted_ = FindJob() != nullptr;
      if (isHelpWanted_) jobAdded_.notify_one();
      guard.unlock();
      job->work();
      guard.lock();
      if (--job->active == 0) job->idle.notify_one();
      guard.unlock();
      LockWhen(guard, [&] { return isHelpWanted_.load(); });
    }
  }

  const int32_t priority_;
  std::mutex lock_;
  std::condition_variable jobAdded_;
  std::vector<Job*> jobs_;
  std::atomic<bool> isHelpWanted_ = false;  // whether one of them takes more helpers
  int started_ = 0;
};

// Never destroyed: its threads sleep until the process ends.
HelperThreads* threads = nullptr;
std::once_flag areThreadsMade;

// A forked process has none of the threads, and whatever they held stays locked. The priority is taken over:
// to read the settings again could wait for a lock that nobody holds any more.
void RenewAfterFork() {
  threads = new HelperThreads(threads->GetPriority());
}

}  // namespace

void RunWithHelpers(int helpers, const std::function<void()>& work) {
  std::call_once(areThreadsMade, [] {
    threads = new HelperThreads(GetPriority());
    pthread_atfork(nullptr, nullptr, RenewAfterFork);
  });
  threads->Run(helpers, work);
}

uint32_t GetHelperNumber() {
  return helperNumber;
}

}  // namespace misc
