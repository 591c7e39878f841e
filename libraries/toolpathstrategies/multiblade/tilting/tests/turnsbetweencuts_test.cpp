/*
 * Builds single cuts with nothing in their way, has SpreadTurnsBetweenCuts or SpreadTurns level
 * the turning of the tool, and compares the sharpest turn before and after. The first two tests
 * hand over a whole blade that holds one slice with one cut, the third a closed ring as a bare
 * cut. Each test measures the turn beforehand as well, so a cut that was level from the start
 * can't pass unnoticed.
 */
#include "toolpathstrategies/multiblade/tilting/turnsbetweencuts.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "cadcam/tools/krmills.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using Point = krToolPosition::Point;

constexpr double kSize = 100;

// Nothing is in the way.
krNewTilterInterface MakeTilter() {
  const collMap::krVirtualRotator rotator(Point(0, 0, 1));
  const auto positions = misc::MakeAutoPointer<krStaticPosCreator>();
  positions->toolCenterToTipDist = Channel::kBallRadius;
  krNewTilterParams params;
  params.mapCreator = misc::MakeAutoPointer<collMap::krTiltRotaryMapCreator>(rotator, 180);
  params.collisionChecker =
      misc::MakeAutoPointer<cc::krCollOpMeshSet>(cadcam::krSpherMill().Clone(), cc::krCollOpPartsParams());
  params.staticPosCreator = positions;
  params.minLeadAngle = -60 * mathdef::kDegToRad;
  params.maxLeadAngle = 60 * mathdef::kDegToRad;
  params.calcTolerance = 0.01;
  params.impellerSize = kSize;
  params.swellDistance = 4;
  return krNewTilterInterface(params);
}

// A cut along which the tool turns as far as the function says, in degrees.
krBlade MakeTurningCut(double from, double to, double (*getAngle)(double t)) {
  const Channel channel;
  std::vector<double> ts;
  // Adding up 0.1 rounds, so the last position may lie a step short of the end.
  for (double t = from; t <= to; t += 0.1) ts.push_back(t);
  krBlade blade;
  blade.push_back(channel.MakeSlice([](double) { return 0; }, {ts}));
  for (const auto& position : *blade.front()->front()) {
    const double angle = getAngle(position->GetT()) * mathdef::kDegToRad;
    position->SetCutDir({0, 0, 1});
    // The tool turns about the axis along which the cut runs, so it stays square to the cut at any
    // angle.
    position->SetToolDir({std::cos(angle), std::sin(angle), 0});
  }
  return blade;
}

double GetSharpestDegrees(const krBlade& blade) {
  // At 6 degrees per unit of t the first test expects about 6 here, so the way looked at is about
  // one unit long.
  return GetSharpestTurn(kShortWay * kSize, *blade.front()->front()) / mathdef::kDegToRad;
}

// The ends of a short cut were chosen one by one: the tool needn't go from one direction to the other.
TEST(SpreadTurnsBetweenCuts, SpareTurnsThatNothingAsksFor) {
  const std::pair<double, double (*)(double)> cases[] = {{6, [](double t) { return 6 * (t - 50); }},
                                                         {30, [](double t) { return 30 * (t - 50); }}};
  for (const auto& [degrees, getAngle] : cases) {
    krBlade blade = MakeTurningCut(50, 52, getAngle);
    const size_t count = blade.front()->front()->size();
    EXPECT_NEAR(GetSharpestDegrees(blade), degrees, 0.1 * degrees);
    SpreadTurnsBetweenCuts(MakeTilter(), blade, 2 * mathdef::kDegToRad);
    EXPECT_EQ(blade.front()->front()->size(), count);
    // From 0 to 12 degrees on a length of 2 the tool turns by at least 6 per unit somewhere,
    // however evenly it does so. Less than 1 is possible only if the directions at the ends change
    // too.
    EXPECT_LT(GetSharpestDegrees(blade), 1);
  }
}

// Round a corner the tool turns by 64 degrees on 8 mm, and has 28 to do so.
TEST(SpreadTurnsBetweenCuts, TurnEvenlyAllTheWayRoundACorner) {
  // The angle grows from 0 at t = 46 to 64 at t = 54. Spread over 28 the same turn makes about 2.3
  // per unit, hence the bound of 3 below, although 2 is passed.
  krBlade blade = MakeTurningCut(20, 80, [](double t) { return 8 * std::clamp(t - 46, 0.0, 8.0); });
  EXPECT_NEAR(GetSharpestDegrees(blade), 8, 0.1);
  krCut& cut = *blade.front()->front();
  uint32_t stop = 0;
  // All positions count as followed beforehand, so that those which lose the mark show where
  // directions were changed.
  for (const auto& position : cut) position->SetFollowedStop(++stop);
  SpreadTurnsBetweenCuts(MakeTilter(), blade, 2 * mathdef::kDegToRad);
  EXPECT_LT(GetSharpestDegrees(blade), 3);
  // Only where it turns as before the tool needn't be followed again.
  EXPECT_TRUE(cut.front()->IsFollowed());
  for (const auto& position : cut)
    EXPECT_FALSE(position->IsFollowed() && std::abs(position->GetT() - 50) < 10);
}

// It begins in the middle of the turn, and still does afterwards.
TEST(SpreadTurns, LevelTheTurnWhereARingBegins) {
  constexpr int kCount = 200;
  const Channel channel;
  krCut ring;
  for (int i = 0; i <= kCount; ++i) {
    const double angle = 2 * mathdef::kPi * (i % kCount) / kCount;
    // The leaning peaks at the seam: 30 degrees at i = 0 and i = 200, 24 one step beside it, and
    // none from the fifth step on.
    const double leaning = 30 * mathdef::kDegToRad * std::max(0.0, 1 - std::min(i, kCount - i) / 5.0);
    const auto& position = ring.emplace_back(channel.MakePosition(angle, 50));
    position->SetCutDir({-std::sin(angle), std::cos(angle), 0});
    position->SetToolDir({std::cos(angle + leaning), std::sin(angle + leaning), 0});
  }
  ring.back()->SetSphereCenter(ring.front()->GetSphereCenter());
  const double shortWay = kShortWay * kSize;
  // The last argument closes the ring, so that turns across the seam count as well.
  EXPECT_GT(GetSharpestTurn(shortWay, ring, true), kTurnOnTheSpot);
  const Point start = ring.front()->GetSphereCenter();
  SpreadTurns(MakeTilter(), ring, kSharpTurn);
  EXPECT_LT(GetSharpestTurn(shortWay, ring, true), kSharpTurn);
  EXPECT_EQ(ring.size(), kCount + 1);
  EXPECT_EQ(ring.front()->GetSphereCenter(), start);
  EXPECT_EQ(ring.back()->GetSphereCenter(), start);
  // If the two directions differed, the tool would have to jump at the seam.
  EXPECT_EQ(ring.back()->GetToolDir(), ring.front()->GetToolDir());
}

}  // namespace
