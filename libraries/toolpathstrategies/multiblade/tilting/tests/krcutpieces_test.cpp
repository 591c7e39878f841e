#include "toolpathstrategies/multiblade/tilting/krcutpieces.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/tests/millsetup.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;
using mathdef::kDegToRad;

// Two roofs hang over a cut from 30 to 70: below the first one the tool leans out to one side, below the
// second one to the other, and there is no way between.
std::shared_ptr<krSlice> MakeSliceBelowRoofs(const Channel& channel, double firstEnd, double secondStart,
                                             MillSetup& setup) {
  setup.params.leastShortWay = 1;
  const std::vector<double> ts = GetHeights(30, 70, 0.4);
  const auto slice = MakeUpwardSlice(channel, 1, ts);
  const double ridgeEnd = secondStart > firstEnd + 1 ? secondStart : firstEnd;
  AddRoof(setup, channel, {25, ridgeEnd, 20, -15, 15});
  AddRoof(setup, channel, {25, firstEnd, 20, 15, 115});
  AddRoof(setup, channel, {secondStart, 75, 20, -115, 15});
  return slice;
}

TEST(CutPieces, PiecesOfTornCutsDontTurnTowardsEachOther) {
  const Channel channel;
  MillSetup setup;
  const auto slice = MakeSliceBelowRoofs(channel, 49.6, 50.4, setup);
  const krNewTilterInterface tilter(setup.params, channel.creator);
  tilter(*slice);
  EXPECT_EQ(slice->size(), 2);
  for (const auto& cut : *slice) {
    EXPECT_GT(cut->GetLength(), 15);
    EXPECT_LT(GetSharpestTurn(1, *cut), kTurnOnTheSpot);
  }
}

// A ledge comes ever closer, until the ball would lie in it, or stands in the middle of the cut. However
// large the wheel is, the ball keeps the tolerance.
TEST(CutPieces, TornCutsEndWithinTheToleranceOfWhatTheBallRunsInto) {
  struct Ledge {
    double from, to, middleDepth, slope;
    size_t pieces;
  };
  for (const Ledge& row : {Ledge{25, 75, 0, 0.005, 1}, {45, 55, 3 * kTolerance, 0, 2}}) {
    SCOPED_TRACE(row.pieces);
    const Channel channel;
    MillSetup setup;
    setup.params.impellerSize = 2000;
    const std::vector<double> ts = GetHeights(30, 70, 0.2);
    const auto slice = MakeUpwardSlice(channel, 1, ts);
    const auto getDepth = [&](double t) { return row.middleDepth + row.slope * (t - 50); };
    const auto getPoint = [&](double t, double below) {
      const auto position = channel.MakePosition(1, t);
      const Point &up = position->GetHubDir(), side = Point(0, 0, 1).Cross(up);
      const Point way = side * 0.8 - up * 0.6, down = side * -0.6 - up * 0.8;
      return position->GetSphereCenter() + way * (Channel::kBallRadius - getDepth(t)) + down * below;
    };
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle(getPoint(row.from, 0), getPoint(row.to, 0), getPoint(50, 0.3));
    setup.AddTriangles(triangles);
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    EXPECT_EQ(slice->size(), row.pieces);
    EXPECT_TRUE(slice->IsIncomplete());
    for (const auto& cut : *slice) {
      EXPECT_GT(cut->GetLength(), 14);
      for (const auto& position : *cut) {
        const double t = position->GetT(), depth = t > row.from && t < row.to ? getDepth(t) : 0;
        EXPECT_LT(depth, 1.5 * kTolerance) << t;
      }
    }
  }
}

// The cut bends just before it ends, and the tool has to lean far forwards. Beside a gap that bit is left to
// the gap, as is a shred that bends all along; a whole cut keeps its end.
TEST(CutPieces, TornCutsEndAHairEarlierRatherThanTurnOnTheSpot) {
  const Channel channel;
  MillSetup setup;
  setup.SetLeadLimits(80, 90);
  setup.params.leastShortWay = 1;
  setup.params.impellerSize = 1;  // the limits are looked at every tenth
  const struct {
    const char* name;
    double length, bentLength, bend;
    bool isStartTorn, isEndTorn, keepsMarks;
    double left;
  } cases[] = {{"whole", 5, 0.6, 60, false, false, false, 5},
               {"torn", 5, 0.6, 60, false, true, false, 4.7},
               {"torn behind a longer bend", 8, 2, 100, false, true, false, 6.2},
               {"torn, and no marked direction is left", 5, 1, 45, false, true, true, 5},
               {"a shred", 2, 2, 100, true, true, false, 0},
               {"a straight shred", 2, 2, 0, true, true, false, 2}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    std::vector<double> ts;
    for (double t = 50 - c.length; t < 50.1; t += 0.2) ts.push_back(t);
    const auto slice = channel.MakeSlice([](double) { return 1; }, {ts});
    slice->SetIncomplete(c.isEndTorn);
    slice->front()->isStartComplete = !c.isStartTorn;
    slice->front()->isEndComplete = !c.isEndTorn;
    const Point up(0, 0, 1), round = up.Cross(channel.MakePosition(1, 50)->GetHubDir());
    for (const auto& position : *slice->front()) {
      const double share = std::max(0.0, 1 + (position->GetSphereCenter().z - 50) / c.bentLength);
      const double turn = c.bend * kDegToRad * share;
      position->SetCutDir(up * std::cos(turn) + round * std::sin(turn));
    }
    krNewTilterInterface(setup.params, channel.creator).TiltSliceKeepingEnds(*slice, c.keepsMarks, 0);
    ASSERT_EQ(slice->size(), 1);
    krCut& cut = *slice->front();
    EXPECT_TRUE(!c.isEndTorn || GetSharpestTurn(1, cut) < kTurnOnTheSpot);
    EXPECT_NEAR(cut.GetLength(), c.left, c.left < c.length ? 0.15 : 1e-6);
  }
}

// Low roofs hang over both ends of a short piece between two gaps: below one the tool leans out to one side,
// below the other to the other side. Without one of its ends the piece needn't turn at all.
TEST(CutPieces, TornCutsDontTurnTowardsTheEndThatTheyLose) {
  constexpr double kStep = 0.25;
  for (const double length : {6.0, 10.0}) {
    const Channel channel;
    MillSetup setup;
    setup.params.maxLeadAngle = setup.params.minLeadAngle = 0;
    const std::vector<double> ts = GetHeights(50 - length / 2, 50 + length / 2, kStep);
    const auto slice = MakeUpwardSlice(channel, 1, ts);
    krCut& cut = *slice->front();
    slice->SetIncomplete(true);
    cut.isStartComplete = cut.isEndComplete = false;
    AddRoof(setup, channel, {25, ts.front() + 0.5, 4, -115, 40});
    AddRoof(setup, channel, {ts.back() - 0.5, 75, 4, -40, 115});
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), 1);
    EXPECT_LT(GetSharpestTurn(1, *slice->front()), kTurnOnTheSpot);
    EXPECT_GT(slice->front()->GetLength(), length - kShredWays - 2 * kStep);
  }
}

// Between the roofs both sides are free, and only a ridge parts them. A path may leap over it between any two
// samples: it isn't chased from place to place. Cuts that come from both ends leave nothing between.
TEST(CutPieces, DeadEndsAreSeenEarlyAndLeftWhereBothWaysHaveRoom) {
  for (const bool comesFromBothEnds : {false, true}) {
    SCOPED_TRACE(comesFromBothEnds);
    const Channel channel;
    MillSetup setup;
    setup.params.comesFromBothEnds = comesFromBothEnds;
    const auto slice = MakeSliceBelowRoofs(channel, 38, 62, setup);
    const auto counter = misc::MakeAutoPointer<Counter>();
    setup.params.progress = counter;
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), 2);
    for (const auto& cut : *slice) {
      EXPECT_NEAR(cut->GetLength(), 20, 1.5);
      EXPECT_LT(GetSharpestTurn(1, *cut), kTurnOnTheSpot);
    }
    const krToolPosition &end = *slice->front()->back(), &start = *slice->back()->front();
    EXPECT_EQ(end.GetT() == start.GetT(), comesFromBothEnds) << end.GetT() << ' ' << start.GetT();
    EXPECT_LT(counter->count, 100);
  }
}

// Straight cuts may have no position near a dead end. Both parts get there all the same, also behind the last
// position but one.
TEST(CutPieces, StraightCutsGoOnUpToDeadEnds) {
  struct Case {
    bool comesFromBothEnds;
    double lastT;
  };
  for (const auto& [comesFromBothEnds, lastT] : {Case{true, 54}, {false, 54}, {true, 70}, {false, 70}}) {
    SCOPED_TRACE(testing::Message() << comesFromBothEnds << ' ' << lastT);
    const Channel channel;
    MillSetup setup;
    setup.params.comesFromBothEnds = comesFromBothEnds;
    setup.params.leastShortWay = 1;
    std::vector<double> ts;
    for (double t = 30; t < 46.1; t += 0.4) ts.push_back(t);
    for (double t = 54; t < lastT + 0.1; t += 0.4) ts.push_back(t);
    const auto slice = MakeUpwardSlice(channel, 1, ts);
    AddRoof(setup, channel, {25, 49.6, 20, -60, 115});
    AddRoof(setup, channel, {50.4, 75, 20, -115, 60});
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), 2);
    const double end = slice->front()->back()->GetT(), start = slice->back()->front()->GetT();
    EXPECT_NEAR(end, 50, 0.1);
    EXPECT_NEAR(start, 50, 0.1);
    EXPECT_EQ(end == start, comesFromBothEnds);
  }
}

// A cut bends for 3 mm before a gap, and the tool has to lean far forwards. Where it has to stay level, too,
// nothing but a sliver is free.
TEST(CutPieces, TornCutsEndFartherFromTheGapWhereToolsJustSqueezeIn) {
  const Channel channel;
  for (const bool staysLevel : {true, false}) {
    MillSetup setup;
    setup.SetLeadLimits(80, 90);
    if (staysLevel) setup.params.minAxisAngle = setup.params.maxAxisAngle = 90 * kDegToRad;
    setup.params.leastShortWay = 1;
    setup.params.impellerSize = 1;
    const auto slice = MakeLeaningSlice(channel, 42, 50, 0.25, [](double) { return 0; });
    slice->SetIncomplete(true);
    slice->front()->isEndComplete = false;
    for (const auto& position : *slice->front()) {
      const double turn = 30 * kDegToRad * std::max(0.0, position->GetSphereCenter().z - 47);
      const Point& out = position->GetHubDir();
      position->SetCutDir(out * std::cos(turn) + Point(0, 0, 1).Cross(out) * std::sin(turn));
    }
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), 1);
    krCut& cut = *slice->front();
    EXPECT_LT(GetSharpestTurn(1, cut), kTurnOnTheSpot);
    EXPECT_GT(cut.GetLength(), staysLevel ? 6 : 5);
  }
}

// The same bend, less sharp, in the middle of a cut that may have gaps at both ends.
TEST(CutPieces, CutsThatSqueezeFromGapToGapAreSplitRatherThanTurnOnTheSpot) {
  const Channel channel;
  for (const bool isTorn : {true, false}) {
    MillSetup setup;
    setup.params.minLeadAngle = 80 * kDegToRad;
    setup.params.maxLeadAngle = setup.params.minAxisAngle = setup.params.maxAxisAngle = 90 * kDegToRad;
    setup.params.leastShortWay = 1;
    setup.params.impellerSize = 1;
    const auto slice = MakeLeaningSlice(channel, 40, 55, 0.25, [](double) { return 0; });
    slice->SetIncomplete(isTorn);
    slice->front()->isStartComplete = slice->front()->isEndComplete = !isTorn;
    for (const auto& position : *slice->front()) {
      const double turn = 62 * kDegToRad * std::clamp(position->GetSphereCenter().z - 47, 0.0, 1.0);
      const Point& out = position->GetHubDir();
      position->SetCutDir(out * std::cos(turn) + Point(0, 0, 1).Cross(out) * std::sin(turn));
    }
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), isTorn ? 2 : 1);
    for (const auto& cut : *slice) {
      EXPECT_EQ(GetSharpestTurn(1, *cut) < kTurnOnTheSpot, isTorn);
      EXPECT_GT(cut->GetLength(), 6.5);
    }
  }
}

// Something was taken out of the cut before, and something is in the way far from the turn.
TEST(CutPieces, TornCutsDontTurnOnTheSpotEither) {
  const Channel channel;
  MillSetup setup;
  setup.SetLeadLimits(-60, 60);
  setup.params.swarfTilt = true;
  const auto slice =
      MakeLeaningSlice(channel, 20, 80, 0.25, [](double t) { return (t < 50 ? 0 : 20) * kDegToRad; });
  const krToolPosition& early = **std::next(slice->front()->begin(), 20);
  AddObstacle(setup, early.GetSphereCenter() + early.GetToolDir() * 10);
  slice->SetIncomplete(true);
  krNewTilterInterface(setup.params, channel.creator)(*slice);
  ASSERT_EQ(slice->size(), 1);
  EXPECT_LT(GetSharpestTurn(1, *slice->front()), kTurnOnTheSpot);
}

}  // namespace
