#include "misc/krhelperthreads.h"

#include <omp.h>

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "misc/krthreadutils.h"

namespace misc {

namespace {

struct Job {
  const std::function<void()>& work;
  int wanted;  // helpers that may still join
  int active = 0;
  std::condition_variable idle{};
};

// The configured level; settings that can't be read don't stop a calculation.
int32_t GetPriority() {
  try {
    return krThreadUtils::GetCalculationThreadsPriority();
  } catch (...) {
    return 3;
  }
}

class HelperThreads {
 public:
  explicit HelperThreads(int32_t priority) : priority_(priority) {}

  void Run(int helpers, const std::function<void()>& work) {
    Job job{work, helpers};
    {
      const std::lock_guard guard(lock_);
      StartThreads(helpers);
      jobs_.push_back(&job);
    }
    jobAdded_.notify_one();
    work();
    std::unique_lock guard(lock_);
    std::erase(jobs_, &job);
    job.idle.wait(guard, [&] { return job.active == 0; });
  }

 private:
  // The work goes on with fewer threads when the system gives no more.
  void StartThreads(int count) {
    try {
      for (; started_ < count; ++started_) std::thread([this] { Help(); }).detach();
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
      if (FindJob()) jobAdded_.notify_one();
      guard.unlock();
      job->work();
      guard.lock();
      if (--job->active == 0) job->idle.notify_one();
    }
  }

  const int32_t priority_;
  std::mutex lock_;
  std::condition_variable jobAdded_;
  std::vector<Job*> jobs_;
  int started_ = 0;
};

}  // namespace

void RunWithHelpers(int helpers, const std::function<void()>& work) {
  // Never destroyed: its threads sleep until the process ends.
  static auto& threads = *new HelperThreads(GetPriority());
  threads.Run(helpers, work);
}

}  // namespace misc
