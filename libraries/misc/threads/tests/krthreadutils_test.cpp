/*
 * Changes the priority in a thread of its own, which ends with it, and checks that the test's
 * thread keeps its nice value.
 */
#include "misc/threads/krthreadutils.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <thread>

#include "misc/krexception.h"

namespace misc {
namespace {

TEST(krThreadUtils, LowersOneThreadOnly) {
  const int before = getpriority(PRIO_PROCESS, 0);
  std::thread([] {
    for (const int32_t level : {7, 7, 0, 7}) {
      krThreadUtils::SetThreadPriority(level);
      EXPECT_EQ(krThreadUtils::GetThreadPriority(), level);
    }
    EXPECT_FALSE(krThreadUtils::TrySetThreadPriority(9));
    // The refused level 9 ended background mode; the nice value of level 0 remained.
    EXPECT_EQ(krThreadUtils::GetThreadPriority(), 0);
  }).join();
  EXPECT_EQ(getpriority(PRIO_PROCESS, 0), before);
}

}  // namespace
}  // namespace misc
