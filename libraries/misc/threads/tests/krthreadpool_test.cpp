/*
 * Checks that Wait also covers tasks posted by tasks, with threads and without them.
 */
#include "misc/threads/krthreadpool.h"

#include <gtest/gtest.h>

#include <atomic>

#include "misc/krexception.h"
#include "misc/tests/withoutthreads.h"

namespace kr::Thread {
namespace {

TEST(ThreadPool, WaitLetsAllTasksFinish) {
  std::atomic<int> done = 0;
  const auto pool = CreateDefaultThreadPool();
  for (int i = 0; i < 100; ++i)
    pool->Post([&] {
      ++done;
      // Posted while its parent still runs, perhaps after Wait has begun: 100 tasks and 100 inner
      // ones make 200.
      pool->Post([&] { ++done; });
    });
  pool->Wait();
  EXPECT_EQ(done, 200);
  EXPECT_GE(pool->GetThreadCount(), 1u);
  // In a thread it would end the process.
  EXPECT_THROW(CreateDefaultThreadPool()->Post({}), misc::krException);
}

TEST(ThreadPool, WorksWithoutThreads) {
  ExpectWithoutThreads([] {
    // No atomic is needed where Wait runs the tasks itself.
    int done = 0;
    const auto pool = CreateDefaultThreadPool();
    for (int i = 0; i < 10; ++i) pool->Post([&] { pool->Post([&] { ++done; }); });
    pool->Wait();
    return done == 10;
  });
}

}  // namespace
}  // namespace kr::Thread
