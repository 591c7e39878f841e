/*
 * A short cut is given directions that turn evenly from one end to the other, and
 * SpreadTurnsBetweenCuts has to take that turn out. MakeTilter supplies a tilter with wide lead
 * angles and a collision checker to which no mesh is added. The sharpest turn is measured before
 * and after on the same cut, whose positions are taken out and handed back.
 */
#include "toolpathstrategies/multiblade/adaptive/turnsbetweencuts.h"

#include <gtest/gtest.h>

#include "cadcam/tools/krmills.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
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

// The ends of a short cut were chosen one by one: the tool needn't go from one direction to the other.
TEST(SpreadTurnsBetweenCuts, SpareTurnsThatNothingAsksFor) {
  // Degrees for each unit of the way: over a length of 2 the tool turns by 12 or 60.
  for (const double degrees : {6, 30}) {
    const Channel channel;
    std::vector<double> ts;
    for (double t = 50; t <= 52; t += 0.1) ts.push_back(t);
    krBlade blade;
    blade.push_back(channel.MakeSlice([](double) { return 0; }, {ts}));
    krCut& cut = *blade.front()->front();
    for (const auto& position : cut) {
      const double angle = degrees * mathdef::kDegToRad * (position->GetT() - 50);
      position->SetCutDir({0, 0, 1});
      position->SetToolDir({std::cos(angle), std::sin(angle), 0});
    }
    EXPECT_NEAR(GetSharpestTurn(kShortWay * kSize, cut), degrees * mathdef::kDegToRad,
                0.1 * degrees * mathdef::kDegToRad);
    // Even the smallest reach, 0.05 * 100 = 5, covers the whole cut, so neither end has to keep
    // its direction.
    SpreadTurnsBetweenCuts(MakeTilter(), blade, 2 * mathdef::kDegToRad);
    EXPECT_EQ(cut.size(), ts.size());
    EXPECT_LT(GetSharpestTurn(kShortWay * kSize, cut), 1 * mathdef::kDegToRad);
  }
}

}  // namespace
