/*
 * Checks that FollowTool adds stops where the tip rises and falls between two positions of a cut.
 * The heights come from placeTool alone, as Retractor moves nothing, and both given positions have
 * the tip at height 0.
 */
#include "toolpathstrategies/multiblade/followtool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

struct Retractor : krStaticPosRetractor {
  void Retract(double, cc::krStaticPos&) override {}
  void LiftOff(cc::krStaticPos&) override {}
  Accuracy GetAccuracy() const override { return {4, 0.005}; }
};

// Between two positions the tip may go up and down again, also beside their middle.
TEST(FollowTool, TipsGoRoundCorners) {
  for (const double corner : {0.25, 0.5, 0.7}) {
    // A peak of 0.5 that falls to 0 within 0.2 on either side. With the corner at 0.25 the height
    // is 0 at both ends and in the middle, so a look at these three places would miss it.
    const auto getHeight = [corner](double x) { return std::max(0.0, 0.5 - 2.5 * std::abs(x - corner)); };
    krCut cut;
    for (const double x : {0.0, 1.0}) {
      cut.push_back(std::make_shared<krToolPosition>());
      cut.back()->SetSphereCenter({x, 0, 3});
    }
    const auto placeTool = [&](const krToolPosition& position) {
      const double x = position.GetSphereCenter().x;
      return cc::krStaticPos(Point(x, 0, getHeight(x)), {0, 0, 1}, {1, 0, 0});
    };
    const Retractor retractor;
    const auto stops = FollowTool(cut, &retractor, placeTool);
    double highest = 0;
    for (const krToolStop& stop : stops) highest = std::max(highest, stop.tool.point.z);
    EXPECT_NEAR(highest, 0.5, 0.02) << corner;
    // This rules out fine equal steps: the height drops by 0.02 within 0.008 of the peak, so some
    // 60 of them would be needed to be sure of meeting it.
    EXPECT_LT(stops.size(), 30);
  }
}

}  // namespace
