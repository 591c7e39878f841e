/*
 * Checks a small store of maps: an entry asked for often stays, one left alone is forgotten, and
 * creators with equal settings but separate objects don't share entries.
 */
#include "toolpathstrategies/multiblade/tilting/krrecentmaps.h"

#include <gtest/gtest.h>

#include "misc/threads/kropenmpparams.h"

namespace {

using namespace RotConfSpace;

TEST(RecentMaps, KeepWhatIsAskedForAndForgetTheRest) {
  const collMap::krVirtualRotator rotator({0, 0, 1});
  const krRecentMaps::Creator one(new collMap::krTiltRotaryMapCreator(rotator, 10)),
      other(new collMap::krTiltRotaryMapCreator(rotator, 10));
  krRecentMaps maps(4);
  const auto isMade = [&](const krRecentMaps::Creator& creator, double number) {
    const collMap::krSweepPolySet map = collMap::MakeRectangle(number, creator.Get() == one.Get() ? 1 : 2);
    bool wasAsked = false;
    const auto make = [&] {
      wasAsked = true;
      return map;
    };
    EXPECT_EQ(maps.Get(creator, {number}, make), map);
    return wasAsked;
  };
  EXPECT_TRUE(isMade(one, 1));
  EXPECT_TRUE(isMade(other, 1));
  // Brings in ten new entries per worker thread to push out old ones, while 1 is asked for again
  // after each of them.
  for (uint32_t i = 0; i < 10 * krOpenMPParams::GetWorkerCount(); ++i) {
    EXPECT_TRUE(isMade(one, 2 + i));
    EXPECT_FALSE(isMade(one, 1));
  }
  EXPECT_TRUE(isMade(other, 1));
}

}  // namespace
