#include "misc/krparallelfor.h"

#include <omp.h>

#include <algorithm>
#include <atomic>
#include <boost/exception/diagnostic_information.hpp>
#include <boost/exception/exception.hpp>
#include <exception>
#include <limits>
#include <mutex>

#include "misc/krexception.h"
#include "misc/kropenmpparams.h"
#include "misc/krthreadutils.h"

namespace misc {

namespace {

// Raises the exception again if it is one of the library's own, else as one of them.
[[noreturn]] void RethrowAsKrException(const std::exception_ptr& stored) {
  krstring text;
  try {
    std::rethrow_exception(stored);
  } catch (const krException&) {
    throw;
  } catch (const std::exception& exception) {
    text = L"STL exception: " + krstring(exception.what()) + L" caught in loop body";
  } catch (const boost::exception& exception) {
    text =
        L"boost exception: " + krstring(boost::diagnostic_information(exception)) + L" caught in loop body";
  } catch (...) {
    text = L"Unknown exception in omp for each inside loop!";
  }
  throw krException(0, text);
}

class Loop {
 public:
  explicit Loop(const std::function<void(int32_t)>& body) : body_(body) {}

  // Never throws. The lowest failing index always runs, so the outcome doesn't depend on the threads.
  void RunIteration(int32_t index) noexcept {
    if (index > failedIndex_.load(std::memory_order_relaxed)) return;
    try {
      body_(index);
    } catch (...) {
      const std::lock_guard guard(lock_);
      if (index > failedIndex_.load(std::memory_order_relaxed)) return;
      exception_ = std::current_exception();
      failedIndex_.store(index, std::memory_order_relaxed);
    }
  }

  void RethrowFailure() const {
    if (exception_) RethrowAsKrException(exception_);
  }

 private:
  const std::function<void(int32_t)>& body_;
  std::atomic<int32_t> failedIndex_{std::numeric_limits<int32_t>::max()};
  std::mutex lock_;
  std::exception_ptr exception_;
};

int GetTeamSize(const krParallelForSettings& settings) {
  if (!settings.enabled || omp_get_num_threads() != 1) return 1;
  if (omp_in_parallel() && omp_get_active_level() >= omp_get_max_active_levels()) return 1;
  return static_cast<int>(krOpenMPParams::GetThreadCount());
}

omp_sched_t ToOpenMP(krParallelSchedule schedule) {
  switch (schedule) {
    case krParallelSchedule::Dynamic:
      return omp_sched_dynamic;
    case krParallelSchedule::Static:
      return omp_sched_static;
    case krParallelSchedule::Guided:
      return omp_sched_guided;
  }
  throw krException(0, L"Unknown OpenMP schedule type");
}

// Sets what schedule(runtime) means for the calling thread, and puts the host's own choice back.
class ScheduleScope {
 public:
  ScheduleScope(omp_sched_t kind, int chunkSize) {
    omp_get_schedule(&oldKind_, &oldChunkSize_);
    omp_set_schedule(kind, chunkSize);
  }
  ScheduleScope(const ScheduleScope&) = delete;
  ~ScheduleScope() { omp_set_schedule(oldKind_, oldChunkSize_); }

 private:
  omp_sched_t oldKind_;
  int oldChunkSize_;
};

}  // namespace

void krParallelFor(const krParallelForSettings& settings, int32_t begin, int32_t end,
                   const std::function<void(int32_t)>& body) {
  Loop loop(body);
  const int teamSize = GetTeamSize(settings);
  if (teamSize <= 1) {
    for (int32_t i = begin; i < end; ++i) loop.RunIteration(i);
  } else {
    const ScheduleScope schedule(ToOpenMP(settings.schedule), static_cast<int>(settings.chunkSize));
    const krFloatingPointState callerState;
    const int64_t iterations = std::max<int64_t>(1, int64_t{end} - begin);
#pragma omp parallel num_threads(static_cast <int>(std::min <int64_t>(teamSize, iterations)))
    {
      const krParallelWorkerScope worker = PrepareParallelWorker(callerState);
#pragma omp for schedule(runtime)
      for (int32_t i = begin; i < end; ++i) loop.RunIteration(i);
    }
  }
  loop.RethrowFailure();
}

}  // namespace misc
