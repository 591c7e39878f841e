#include "misc/threads/krparallelfor.h"

#include <omp.h>

#include <algorithm>
#include <atomic>
#include <boost/exception/diagnostic_information.hpp>
#include <boost/exception/exception.hpp>
#include <exception>
#include <limits>
#include <mutex>
#include <utility>

#include "misc/krexception.h"
#include "misc/threads/krfloatingpointstate.h"
#include "misc/threads/krhelperthreads.h"
#include "misc/threads/krnoinnerloops.h"
#include "misc/threads/kropenmpparams.h"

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

// Shares out a range in ascending order, and keeps the failure of its lowest failing index.
class Loop {
 public:
  Loop(const krParallelForSettings& settings, int32_t begin, int32_t end, int threads,
       const std::function<void(int32_t)>& body)
      : body_(body), next_(begin), end_(end), threads_(threads), settings_(settings) {
    // Small shares even out uneven iterations; the smaller, the more often the threads meet at the counter.
    const int64_t shares = settings.schedule == krParallelSchedule::Static ? threads : 32 * int64_t{threads};
    const int64_t share = (int64_t{end} - begin + shares - 1) / shares;
    chunkSize_ = std::max<int64_t>(1, settings.chunkSize != 0 ? settings.chunkSize : share);
  }

  // Runs iterations until none is left. Any number of threads may do so at once.
  void Work() noexcept {
    int64_t first, last;
    while (TakeChunk(first, last))
      for (int64_t i = first; i < last; ++i) RunIteration(static_cast<int32_t>(i));
  }

  void RethrowFailure() const {
    if (exception_) RethrowAsKrException(exception_);
  }

 private:
  bool TakeChunk(int64_t& first, int64_t& last) {
    first = next_.load(std::memory_order_relaxed);
    do {
      if (first >= end_) return false;
      int64_t size = chunkSize_;
      if (settings_.schedule == krParallelSchedule::Guided) size = std::max(size, (end_ - first) / threads_);
      last = std::min(first + size, end_);
    } while (!next_.compare_exchange_weak(first, last, std::memory_order_relaxed));
    return true;
  }

  // All indices below a failed one have been shared out by then and still run: whatever the number of
  // threads, the same failure is kept.
  void RunIteration(int32_t index) {
    if (index > failedIndex_.load(std::memory_order_relaxed)) return;
    try {
      body_(index);
    } catch (...) {
      next_.store(end_, std::memory_order_relaxed);
      const std::lock_guard guard(lock_);
      if (index > failedIndex_.load(std::memory_order_relaxed)) return;
      exception_ = std::current_exception();
      failedIndex_.store(index, std::memory_order_relaxed);
    }
  }

  const std::function<void(int32_t)>& body_;
  std::atomic<int64_t> next_;
  const int64_t end_;
  const int threads_;
  const krParallelForSettings& settings_;
  int64_t chunkSize_;
  std::atomic<int32_t> failedIndex_{std::numeric_limits<int32_t>::max()};
  std::mutex lock_;
  std::exception_ptr exception_;
};

// Whether the calling thread works on a loop that shares its inner ones. Where all such data is aligned to
// less than 8 bytes, programs that mold 1.10 has linked may not start.
alignas(8) thread_local bool sharesLoops = false;

int GetThreadCount(const krParallelForSettings& settings) {
  const bool isAlone =
      omp_get_num_threads() == 1 && (sharesLoops || omp_get_active_level() < omp_get_max_active_levels());
  return settings.enabled && isAlone ? static_cast<int>(krOpenMPParams::GetWorkerCount()) : 1;
}

}  // namespace

void krParallelFor(const krParallelForSettings& settings, int32_t begin, int32_t end,
                   const std::function<void(int32_t)>& body) {
  const int threads = GetThreadCount(settings);
  if (threads > 1 && settings.schedule > krParallelSchedule::Guided)
    throw krException(0, L"Unknown OpenMP schedule type");
  Loop loop(settings, begin, end, threads, body);
  const int64_t iterations = int64_t{end} - begin;
  if (threads == 1 || iterations < 2) {
    loop.Work();
  } else {
    const krNoInnerLoops scope;
    const krFloatingPointState callerState;
    const bool shares = sharesLoops || settings.sharesInnerLoops;
    RunWithHelpers(static_cast<int>(std::min<int64_t>(threads, iterations)) - 1, [&] {
      const krFloatingPointState workerState(callerState);
      const bool sharedBefore = std::exchange(sharesLoops, shares);
      loop.Work();
      sharesLoops = sharedBefore;
    });
  }
  loop.RethrowFailure();
}

uint32_t GetWorkerNumber() {
  return GetHelperNumber();
}

}  // namespace misc
