/*
 * Checks what the parallel loop promises: which indices run, which exception comes out, the
 * rounding mode, the workers' numbers and how inner loops behave. Bodies run on several threads,
 * so they count in atomics or write to an item of their own. What needs a fresh process, such as
 * the stored number of threads, runs in a child that reports by its exit code, because a failed
 * expectation there wouldn't reach the parent.
 */
#include "misc/threads/krparallelfor.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <boost/exception/exception.hpp>
#include <cfenv>
#include <chrono>
#include <filesystem>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

#include "misc/krexception.h"
#include "misc/settings/krwinregorcustomparamstorage.h"
#include "misc/tests/fulldisk.h"
#include "misc/tests/settingsfixture.h"
#include "misc/threads/kropenmpparams.h"

namespace misc {
namespace {

// Chunk size, schedule and whether the loop is parallel. Chunks of 7 and 3 don't divide the 1000
// iterations of the first test, so a shorter rest is covered: 1000 = 142 * 7 + 6.
const krParallelForSettings kAllSettings[] = {
    {1, krParallelSchedule::Dynamic, true}, {0, krParallelSchedule::Dynamic, true},
    {7, krParallelSchedule::Static, true},  {0, krParallelSchedule::Static, true},
    {3, krParallelSchedule::Guided, true},  {1, krParallelSchedule::Dynamic, false},
};

TEST(krParallelFor, RunsEachIndexOnce) {
  for (const krParallelForSettings& settings : kAllSettings) {
    std::vector<std::atomic<int>> runs(1000);
    // The range begins below zero: index -10 counts in slot 0, index 989 in slot 999.
    krParallelFor(settings, -10, 990, [&](int32_t i) { ++runs[i + 10]; });
    for (const auto& count : runs) ASSERT_EQ(count, 1);
    // Empty and reversed ranges must not call the body at all.
    krParallelFor(settings, 5, 5, [](int32_t) { FAIL(); });
    krParallelFor(settings, 5, -5, [](int32_t) { FAIL(); });
  }
}

TEST(krParallelForEach, HandsEachItemOverWithItsNumberIfWanted) {
  std::vector<size_t> items(1000);
  // After both loops item i holds 0 + i + 1, so an item that was left out or visited twice shows.
  krParallelForEach({}, items, [](size_t& item, size_t i) { item += i; });
  krParallelForEach({.chunkSize = 1}, items, [](size_t& item) { ++item; });
  for (size_t i = 0; i < items.size(); ++i) ASSERT_EQ(items[i], i + 1);
}

TEST(krParallelFor, RaisesTheFailureOfTheLowestIndexWithItsClass) {
  for (const krParallelForSettings& settings : kAllSettings) {
    // Which thread throws first is a matter of timing, hence the many rounds.
    for (int round = 0; round < 50; ++round) {
      try {
        krParallelFor(settings, 0, 200, [](int32_t i) {
          // Gives higher indices the chance to throw first; 41 must win nevertheless.
          if (i == 41) std::this_thread::yield();
          if (i >= 41) throw krMemoryException(i);
        });
        FAIL();
      } catch (const krMemoryException& exception) {
        // The size carries the index that threw, and the catch clause shows that the class
        // survived.
        ASSERT_EQ(exception.GetSize(), 41u);
      }
    }
  }
}

TEST(krParallelFor, SerialLoopStopsAtTheFailure) {
  // Needs no lock, since a loop that isn't enabled stays on this thread.
  std::vector<int32_t> indices;
  EXPECT_THROW(krParallelFor({.enabled = false}, 0, 10,
                             [&](int32_t i) {
                               indices.push_back(i);
                               if (i == 3) throw std::runtime_error("x");
                             }),
               krException);
  EXPECT_EQ(indices, (std::vector<int32_t>{0, 1, 2, 3}));
}

TEST(krParallelFor, NamesForeignExceptions) {
  // Not a std::exception, so it must be recognised by its boost base.
  struct Foreign : boost::exception {};
  const std::pair<std::function<void(int32_t)>, std::wstring> cases[] = {
      {[](int32_t) { throw std::runtime_error("no paper"); }, L"STL exception: no paper caught in loop body"},
      {[](int32_t) { throw Foreign(); }, L"boost exception: "},
      {[](int32_t) { throw 5; }, L"Unknown exception in omp for each inside loop!"},
  };
  for (const auto& [body, text] : cases) {
    try {
      krParallelFor({}, 0, 1, body);
      FAIL();
    } catch (const krException& exception) {
      EXPECT_EQ(exception.GetErrorCode(), 0u);
      // Compares the beginning only, as more text may follow.
      EXPECT_EQ(exception.GetMessage().Wide().substr(0, text.size()), text);
    }
  }
}

TEST(krParallelFor, RunsUnderTheCallersRounding) {
  std::fesetround(FE_UPWARD);
  std::atomic<int> others = 0;
  krParallelFor({}, 0, 500, [&](int32_t) { others += std::fegetround() != FE_UPWARD; });
  EXPECT_EQ(std::fegetround(), FE_UPWARD);
  // Set back before the expectations, so that a failure doesn't leave the mode to other tests.
  std::fesetround(FE_TONEAREST);
  EXPECT_EQ(others, 0);
  // Threads that took over the upward mode in the first loop must follow the caller back.
  krParallelFor({}, 0, 500, [&](int32_t) { others += std::fegetround() != FE_TONEAREST; });
  EXPECT_EQ(others, 0);
}

TEST(krParallelFor, WorkersHaveNumbersOfTheirOwn) {
  std::vector<std::atomic<bool>> isBusy(krOpenMPParams::GetWorkerCount());
  krParallelFor({.chunkSize = 1}, 0, 200, [&](int32_t) {
    // Raises if a number isn't below the count of workers.
    std::atomic<bool>& busy = isBusy.at(GetWorkerNumber());
    // A former value of true would mean that two threads use the same number at once.
    EXPECT_FALSE(busy.exchange(true));
    const uint32_t outer = GetWorkerNumber();
    krParallelFor({}, 0, 10, [&](int32_t) { EXPECT_EQ(GetWorkerNumber(), outer); });
    // Keeps the slot busy for a while, so that iterations overlap.
    std::this_thread::sleep_for(std::chrono::microseconds(50));
    busy = false;
  });
  EXPECT_EQ(GetWorkerNumber(), 0);
}

// Servers fork after they have calculated.
TEST(krParallelFor, HasHelpersInForkedProcesses) {
  // Lets the parent start its helpers. A fork copies only the calling thread, so the child has to
  // get new ones.
  krParallelFor({.chunkSize = 1}, 0, 1000, [](int32_t) {});
  const pid_t child = fork();
  ASSERT_GE(child, 0);
  if (child == 0) {
    alarm(60);  // ends a process that waits for ever
    // With a single worker nobody could help, and the loop below would never end.
    std::atomic<bool> isHelped = krOpenMPParams::GetWorkerCount() == 1;
    while (!isHelped)
      krParallelFor({.chunkSize = 1}, 0, 1000, [&](int32_t) {
        if (GetWorkerNumber() > 0) isHelped = true;
      });
    // Leaves without the exit handlers and buffered output that were copied from the parent.
    _exit(0);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

// In a process of its own, since the number is read once.
struct StoredThreadCount : Settings {
  // Stores the number, lets a loop start the threads and counts them: the folder has an entry for
  // each thread of the process. Returns -1 if the stored number isn't what the library reads.
  static int CountThreads(uint32_t stored) {
    krWinRegOrCustomParamStorage(L"KR", L"tpengine", L"OpenmpParams").WriteULong(L"ThreadCount", stored);
    krParallelFor({.chunkSize = 1}, 0, 200000, [](int32_t) {});
    if (krOpenMPParams::GetThreadCount() != stored) return -1;
    return static_cast<int>(std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
  }
  // The process has a folder of its own, which nothing else removes.
  [[noreturn]] void Exit(bool isSound) {
    // Done by hand because _exit runs no destructors.
    std::filesystem::remove_all(folder);
    _exit(isSound ? 0 : 1);
  }
};
TEST_F(StoredThreadCount, StartsNoMoreThanEightForEachProcessor) {
  // This style starts the test program anew for the child, so the number hasn't been read there
  // yet.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto isSound = [](uint32_t stored) {
    const int threads = CountThreads(stored);
    // With 2 processors at most 16 threads may exist, though 20000 are stored. The -1 of
    // CountThreads fails here, too.
    return threads > 1 && threads <= static_cast<int>(8 * krOpenMPParams::GetProcessorCount());
  };
  // The second number would be -2 as a signed one of 32 bits.
  for (const uint32_t stored : {20000u, 4294967294u}) {
    EXPECT_EXIT(Exit(isSound(stored)), testing::ExitedWithCode(0), "") << stored;
  }
}

TEST_F(StoredThreadCount, HoldsWhereNothingElseCanBeStored) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The child repeats the test up to its exit statement, so it stores the number while there is
  // still room.
  krWinRegOrCustomParamStorage(L"KR", L"tpengine", L"OpenmpParams").WriteULong(L"ThreadCount", 77);
  const auto read = [] {
    const FullDisk disk(0);
    return krOpenMPParams::GetThreadCount();
  };
  EXPECT_EXIT(Exit(read() == 77), testing::ExitedWithCode(0), "");
}

TEST(krParallelFor, InnerLoopStaysOnItsThread) {
  krParallelFor({}, 0, 20, [](int32_t) {
    // Has no lock: it relies on what the test checks, that the inner loop stays on one thread.
    std::set<std::thread::id> threads;
    krParallelFor({}, 0, 20, [&](int32_t) { threads.insert(std::this_thread::get_id()); });
    EXPECT_EQ(threads.size(), 1u);
  });
}

// The iterations of the inner loop wait for each other: one thread alone would never finish them.
TEST(krParallelFor, ThreadsWithoutIterationsHelpInInnerLoops) {
  if (krOpenMPParams::GetWorkerCount() == 1) GTEST_SKIP();
  std::vector<std::atomic<bool>> isBusy(krOpenMPParams::GetWorkerCount());
  krParallelFor({.chunkSize = 1, .sharesInnerLoops = true}, 0, 2, [&](int32_t outer) {
    // Ends one of the two iterations at once, so that its thread is free to help the other.
    if (outer == 0) return;
    std::atomic<int> present = 0;
    krParallelFor({.chunkSize = 1}, 0, 2, [&](int32_t) {
      // A helper must bring a number that differs from that of the loop's owner.
      EXPECT_FALSE(isBusy.at(GetWorkerNumber()).exchange(true));
      ++present;
      // The time limit turns a missing helper into a failure instead of an endless wait.
      const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
      while (present < 2 && std::chrono::steady_clock::now() < end) std::this_thread::yield();
      EXPECT_EQ(present, 2);
      isBusy[GetWorkerNumber()] = false;
    });
  });
}

}  // namespace
}  // namespace misc
