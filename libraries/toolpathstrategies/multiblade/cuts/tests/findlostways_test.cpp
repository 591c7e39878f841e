/*
 * Checks that FindLostWays gives the length of a wanted way that lies farther than a given reach
 * from all ways made, and the middle of that piece, or no middle where nothing is lost.
 */
#include "toolpathstrategies/multiblade/cuts/findlostways.h"

#include <gtest/gtest.h>

namespace {

using namespace RotConfSpace;

cadcam::kr3dPolyLine<double> MakeWay(double from, double to, double aside = 0) {
  return cadcam::kr3dPolyLine<double>({{from, aside, 0}, {to, aside, 0}});
}

// The ends of a gap, and cuts beside it, reach into it.
TEST(FindLostWays, OnlyWhatLiesFarFromAllCutsIsLost) {
  const struct {
    const char* name;
    krBallWays made;
    double lost;
  } cases[] = {{"whole", {MakeWay(0, 100)}, 0},
               {"nothing", {}, 100},
               {"a gap", {MakeWay(0, 40), MakeWay(60, 100)}, 10},
               {"a small one", {MakeWay(0, 46), MakeWay(54, 100)}, 0},
               {"a near neighbour", {MakeWay(0, 40), MakeWay(60, 100), MakeWay(0, 100, 4)}, 0},
               {"a far neighbour", {MakeWay(0, 40), MakeWay(60, 100), MakeWay(0, 100, 6)}, 10}};
  for (const auto& [name, made, lost] : cases) {
    // With a reach of 5 the gap from 40 to 60 is lost only from 45 to 55, so 10 with its middle at
    // 50. The gap of 8 vanishes, as its ends reach 10.
    const krLostWays found = FindLostWays({MakeWay(0, 100)}, made, 5);
    EXPECT_NEAR(found.length, lost, 0.6) << name;
    ASSERT_EQ(found.middle.has_value(), lost > 0) << name;
    EXPECT_NEAR(found.middle.value_or(krToolPosition::Point(50, 0, 0)).x, 50, 0.6) << name;
  }
}

}  // namespace
