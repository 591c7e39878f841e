#include "toolpathstrategies/multiblade/tilting/turnevenly.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/tests/millsetup.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;
using mathdef::kDegToRad;

// Round the edges of blades that lean far over, limits that are kept to the degree leave two ways apart, from
// one of which the tool would have to jump to the other, or a way on which it turns too fast.
TEST(TurnEvenly, LeadLimitsGiveWayBeforeToolsTurnOnTheSpot) {
  const struct {
    Wheel wheel;
    double offset;
  } cases[] = {{{.bladeCount = 9, .thickness = 1.6, .twist = 1.2, .lean = -0.9}, 3},
               {{.bladeCount = 6, .thickness = 1.6, .twist = -0.8, .lean = -0.8}, 5}};
  for (const auto& [wheel, offset] : cases) {
    const WheelSetup setup(wheel);
    krNewTilterParams params = setup.params;
    params.maxLeadAngle = 90 * kDegToRad;
    params.leastShortWay = 1;
    krImpellerLayer layer = setup.MakeLayer(offset);
    krSlice& slice = *layer.GetBlades().front()->front();
    const krNewTilterInterface tilter(params);
    tilter(slice);
    EXPECT_FALSE(slice.IsIncomplete());
    for (const auto& cut : slice) EXPECT_LT(GetSharpestTurn(1, *cut, cut->EndsAtStart()), kTurnOnTheSpot);
  }
}

// Each leg of the cut wants the tool to lean to its own side, and something hangs between the two directions.
TEST(TurnEvenly, ToolsTurnEarlyWhereACutHasACorner) {
  const Channel channel;
  MillSetup setup;
  setup.params.maxLeadAngle = 90 * kDegToRad;
  const std::vector<double> ts = GetHeights(30, 50);
  const auto slice = MakeUpwardSlice(channel, 1, ts);
  krCut& cut = *slice->front();
  const Point up(0, 0, 1), round(-std::sin(1.15), std::cos(1.15), 0);
  cut.push_back(channel.MakePosition(1.15, 50));
  cut.back()->SetCutDir(round);

  const auto corner = channel.MakePosition(1.075, 50);
  cadcam::krTriangleCollector<double> triangles(1e-9);
  for (const Point& side : {round + up, round - up, up - round, -round - up}) {
    const Point way = corner->GetHubDir() + side * (std::tan(setup.params.maxSideTiltAngle) / 2);
    const Point place = corner->GetSphereCenter() + way.Normalized() * 20;
    triangles.AddTriangle(place, place + round * 0.5, place + up * 0.5);
  }
  setup.AddTriangles(triangles);
  krNewTilterInterface(setup.params, channel.creator)(*slice);
  EXPECT_FALSE(slice->IsIncomplete());
  EXPECT_EQ(slice->size(), 1);
}

// The cut turns back within half a millimetre, and the tool has to lean forwards all along it. However close
// its positions lie, no machine turns its tool that fast.
TEST(TurnEvenly, CutsAreSplitWhereToolsWouldTurnOnTheSpotPositionByPosition) {
  const Channel channel;
  MillSetup setup;
  setup.SetLeadLimits(45, 90);
  setup.params.leastShortWay = 1;
  setup.params.impellerSize = 1;  // the limits are looked at every tenth
  std::vector<double> ts;
  for (double t = 30; t <= 70; t += t > 49 && t < 51 ? 0.02 : 0.5) ts.push_back(t);
  const auto slice = channel.MakeSlice([](double) { return 1; }, {ts});
  const Point up(0, 0, 1), round = up.Cross(channel.MakePosition(1, 50)->GetHubDir());
  for (const auto& position : *slice->front()) {
    const double turn = mathdef::kPi * std::clamp((position->GetSphereCenter().z - 49.75) / 0.5, 0.0, 1.0);
    position->SetCutDir(up * std::cos(turn) + round * std::sin(turn));
  }
  krNewTilterInterface(setup.params, channel.creator)(*slice);
  EXPECT_EQ(slice->size(), 2);
  double length = 0;
  for (const auto& cut : *slice) {
    EXPECT_LT(GetSharpestTurn(1, *cut), kTurnOnTheSpot);
    length += cut->GetLength();
  }
  EXPECT_NEAR(length, ts.back() - ts.front(), 0.05);
}

// Two rails run round the hub above a cut, with an opening in the middle. Between them the shank has hardly a
// degree of room, and maps may have no row there. Beyond them it has more, but behind the opening that is on
// the other side.
TEST(TurnEvenly, ToolsStayBetweenObstaclesRatherThanTurnOnTheSpot) {
  constexpr double kHeight = 50, kRadius = Channel::kHubRadius + Channel::kBallRadius + 8;
  constexpr double kRoom = 1.08 * Channel::kBallRadius, kOpening = 0.063;
  const Channel channel;
  MillSetup setup;
  setup.sampleLength = 0.2;
  setup.params.minLeadAngle = setup.params.maxLeadAngle = 0;
  setup.params.minAxisAngle = 65 * kDegToRad;
  setup.params.maxAxisAngle = 115 * kDegToRad;

  cadcam::krTriangleCollector<double> triangles(1e-9);
  const auto addRail = [&](double start, double end, double low, double high) {
    constexpr int kSteps = 20;
    const auto getPoint = [&](int i, double height) {
      const double angle = start + (end - start) * i / kSteps;
      return Point(kRadius * std::cos(angle), kRadius * std::sin(angle), kHeight + height);
    };
    for (int i = 0; i < kSteps; ++i) {
      triangles.AddTriangle(getPoint(i, low), getPoint(i + 1, low), getPoint(i + 1, high));
      triangles.AddTriangle(getPoint(i, low), getPoint(i + 1, high), getPoint(i, high));
    }
  };
  addRail(-1, -kOpening, kRoom, kRoom + 0.1);
  addRail(-1, -kOpening, -10, -kRoom);
  addRail(kOpening, 1, kRoom, 10);
  addRail(kOpening, 1, -kRoom - 0.1, -kRoom);
  setup.AddTriangles(triangles);

  krSlice slice;
  krCut& cut = *slice.emplace_back(std::make_shared<krCut>());
  for (double angle = -0.9; angle < 0.91; angle += 0.03) {
    cut.push_back(channel.MakePosition(angle, kHeight));
    cut.back()->SetCutDir({-std::sin(angle), std::cos(angle), 0});
  }
  krNewTilterInterface(setup.params, channel.creator)(slice);
  EXPECT_FALSE(slice.IsIncomplete());
  ASSERT_EQ(slice.size(), 1);
  EXPECT_LT(GetSharpestTurn(1, *slice.front()), kTurnOnTheSpot);
}

// The cut has to end with a lead of 70 degrees: at 10 in a millimetre, 4 of them are above 30.
TEST(TurnEvenly, ToolsThatTurnEvenlyLeadFarOnAShortWayOnly) {
  const Channel channel;
  MillSetup setup;
  setup.params.maxLeadAngle = 90 * kDegToRad;
  const auto slice =
      MakeLeaningSlice(channel, 10, 90, 0.25, [](double t) { return t < 90 ? 0 : 70 * kDegToRad; });
  krCut& cut = *slice->front();
  const krNewTilter tilter(setup.params);
  krCutMaps maps(tilter, {});
  for (const auto& position : cut) maps.GetInfos()[position].leadTiltGiven = true;
  maps.GetInfos()[cut.back()].keepDirection = true;
  krEvenTurns turns;
  ASSERT_TRUE(TurnEvenly(maps, {}, cut, false, turns));
  EXPECT_LT(GetSharpestTurn(1, cut), kTurnOnTheSpot);
  const auto far =
      std::ranges::find_if(cut, [](const auto& position) { return position->GetToolDir().z > 0.5; });
  EXPECT_LT(90 - (*far)->GetT(), 5.9);
}

// Of a cut that was torn a piece may be left that is hardly longer than nothing. Each of its positions is in
// the way of the path that it had: to go along that piece from there takes minutes.
TEST(TurnEvenly, ShreddedPiecesAreDoneAtOnce) {
  constexpr int kCount = 300;
  constexpr double kLength = 2e-8;
  const Channel channel;
  MillSetup setup;
  setup.params.maxLeadAngle = 60 * kDegToRad;
  const auto slice = MakeUpwardSlice(channel, 1, GetHeights(50, 50 + kLength, kLength / kCount));
  krCut& cut = *slice->front();
  cut.SetHeights();
  const krNewTilter tilter(setup.params);
  krCutMaps maps(tilter, {});
  for (const auto& position : cut) {
    krPositionTiltInfo& info = maps.GetInfos()[position];
    info.rawMap = maps.MakeMap(*position, info, 0, 0);
    info.hasMap = true;
    position->SetToolDir(position->GetHubDir() * -1);
  }
  krEvenTurns turns{.isFound = true};
  ASSERT_TRUE(TurnEvenly(maps, {}, cut, false, turns));
  for (const auto& position : cut) EXPECT_GT(position->GetToolDir().Dot(position->GetHubDir()), 0.9);
}

// What runs between slices that are free turns near an obstacle only, unless that's too near for a wide one.
TEST(TurnEvenly, ToolsTurnEarlyBesideWideObstacles) {
  const Channel channel;
  for (const double reach : {2.0, 10.0}) {
    MillSetup setup;
    setup.params.maxLeadAngle = 60 * kDegToRad;
    const auto slice = MakeLeaningSlice(channel, 20, 80, 0.25, [](double) { return 0; });
    const auto given = slice->Clone();
    const krToolPosition& middle = **std::next(slice->front()->begin(), 120);
    const Point side = middle.GetToolDir().Cross(middle.GetCutDir());
    for (double off = -reach; off <= reach; off += 0.5)
      AddObstacle(setup, middle.GetSphereCenter() + middle.GetToolDir() * 10 + side * off);
    krNewTilterInterface(setup.params, channel.creator).TestFinalSlice(*slice);
    ASSERT_EQ(slice->front()->size(), given->front()->size());
    EXPECT_LT(GetSharpestTurn(1, *slice->front()), kTurnOnTheSpot);
    EXPECT_EQ(slice->front()->front()->GetToolDir() == given->front()->front()->GetToolDir(), reach == 2);
  }
}

// Nothing is in the way, but beside walls that turn apart the tool would lean now to one end, now to the
// other.
TEST(TurnEvenly, CutsBetweenSlicesDontTurnOnTheSpot) {
  const Channel channel;
  MillSetup setup;
  setup.SetLeadLimits(-70, 70);
  const auto slice =
      MakeLeaningSlice(channel, 20, 80, 0.25, [](double t) { return (t < 50 ? -60 : 60) * kDegToRad; });
  krNewTilterInterface(setup.params, channel.creator).TestFinalSlice(*slice);
  ASSERT_EQ(slice->size(), 1);
  EXPECT_LT(GetSharpestTurn(1, *slice->front()), kTurnOnTheSpot);
}

}  // namespace
