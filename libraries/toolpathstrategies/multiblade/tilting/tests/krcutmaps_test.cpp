#include "toolpathstrategies/multiblade/tilting/krcutmaps.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/tilting/tests/millsetup.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;
using mathdef::kDegToRad;

// The cut ends below a ledge that has a slot above the way there: the tool has to lean back.
TEST(CutMaps, LeadLimitsGiveWayWhereNothingIsFreeWithinThem) {
  constexpr double kHeight = 10;
  const Channel channel;
  for (const double degrees : {5, 15}) {
    MillSetup setup;
    setup.params.maxLeadAngle = 60 * kDegToRad;
    const auto slice = MakeLeaningSlice(channel, 20, 60, 0.5, [](double) { return 0; });
    const double length = slice->GetLength();
    const krToolPosition& end = *slice->front()->back();
    const double overhang =
        (Channel::kBallRadius - kHeight * std::sin(degrees * kDegToRad)) / std::cos(degrees * kDegToRad);
    const Point edge = end.GetSphereCenter() + end.GetHubDir() * kHeight + end.GetCutDir() * overhang;
    const Point ahead = end.GetCutDir() * 200, side = end.GetHubDir().Cross(end.GetCutDir()) * 100;
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle(edge - side, edge + side, edge + ahead);
    for (const Point& beside : {side, -side}) {
      triangles.AddTriangle(edge + beside * 0.03, edge + beside, edge + beside * 0.03 - ahead);
      // Walls hold the ledge: nothing lies down below it.
      const Point wall = edge + beside * 0.3;
      triangles.AddTriangle(wall - ahead, wall + ahead, wall - end.GetHubDir() * 200);
    }
    setup.AddTriangles(triangles);
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    EXPECT_EQ(slice->IsIncomplete(), degrees > 10);
    EXPECT_EQ(slice->GetLength() == length, degrees < 10) << slice->GetLength();
    const krToolPosition& last = *slice->back()->back();
    const double lead = std::asin(last.GetToolDir().Dot(last.GetCutDir())) / kDegToRad;
    EXPECT_NEAR(lead, -std::min(degrees, 10.0), 2);
  }
}

// The cut ends beside a wall, below a roof that comes down on the other side: as in the mouth of a wheel with
// a shroud, the tool has to lean farther than a right angle to the hub's normal.
TEST(CutMaps, ToolsLeanBelowTheHubsTangentWhereNothingElseIsFree) {
  constexpr double kBallRadius = Channel::kBallRadius, kRoofLength = 40, kWallHeight = 30;
  const Channel channel;
  for (const double degrees : {5, 15}) {
    MillSetup setup({0, 0, 1}, kBallRadius, 60);
    setup.SetLeadLimits(-10, 10);
    const auto slice = MakeLeaningSlice(channel, 20, 80, 0.5, [](double) { return 0; });
    const krToolPosition& end = *slice->front()->back();
    const Point up = end.GetHubDir(), side = up.Cross(end.GetCutDir());
    const double angle = degrees * kDegToRad;
    const Point down = side * std::cos(angle) - up * std::sin(angle);
    const Point above = up * std::cos(angle) + side * std::sin(angle);
    const Point ridge = end.GetSphereCenter() + (above * 1.2 - down * 1.3) * kBallRadius;
    cadcam::krTriangleCollector<double> triangles(1e-9);
    for (const Point& eaves : {ridge + down * kRoofLength, ridge - up * kWallHeight}) {
      const Point back = end.GetCutDir() * -20, ahead = end.GetCutDir() * 60;
      triangles.AddTriangle(ridge + back, ridge + ahead, eaves + ahead);
      triangles.AddTriangle(ridge + back, eaves + ahead, eaves + back);
    }
    setup.AddTriangles(triangles);
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    EXPECT_EQ(slice->IsIncomplete(), degrees > 10);
    if (degrees > 10) continue;
    const krToolPosition& last = *slice->back()->back();
    EXPECT_NEAR(std::asin(last.GetToolDir().Dot(up)) / kDegToRad, -degrees, 5);
  }
}

// Maps leave out what lies in the ball, and show free directions there. Nor does it help to turn more of a
// cut of which no direction was kept.
TEST(CutMaps, BallsInThePartTakeNoMaps) {
  const Channel channel;
  MillSetup setup;
  setup.params.swarfTilt = true;
  const auto slice = MakeLeaningSlice(channel, 20, 60, 0.1, [](double) { return 0; });
  const size_t size = slice->front()->size();
  const Point from = slice->front()->front()->GetSphereCenter(),
              to = slice->front()->back()->GetSphereCenter();
  cadcam::krTriangleCollector<double> triangles(1e-9);
  triangles.AddTriangle(from, to, from + Point(0.1, 0, 0));
  setup.AddTriangles(triangles);
  const auto counter = misc::MakeAutoPointer<Counter>();
  setup.params.progress = counter;
  krNewTilterInterface(setup.params, channel.creator)(*slice);
  EXPECT_EQ(slice->GetLength(), 0);
  EXPECT_LT(counter->count, size / 10);
}

// Below a lid that is lower than the tool is long. A map takes far longer than anything else there, and fine
// cuts need no more of them than coarse ones. What lies below a gap in the lid is cut all the same.
TEST(CutMaps, PlacesWithoutAnyFreeDirectionTakeFewMaps) {
  constexpr double kBall = Channel::kBallRadius;
  const struct {
    double step, gap;
    size_t mostMaps;
    bool areGiven = false;  // directions, which aren't to blame for so wide a gap
  } cases[] = {{0.5, 0, 60}, {0.1, 0, 60}, {0.1, 6, 200}, {0.1, 6, 100, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.mostMaps);
    const Channel channel;
    MillSetup setup({0, 0, 1}, kBall, 20);
    setup.params.swarfTilt = c.areGiven;
    const auto slice = MakeLeaningSlice(channel, 20, 60, c.step, [](double) { return 0; });
    const auto middle = channel.MakePosition(1, 42);
    const Point across = middle->GetHubDir().Cross({0, 0, 60});
    cadcam::krTriangleCollector<double> triangles(1e-9);
    for (const double side : {1, -1}) {
      const Point along(0, 0, 60 * side),
          edge =
              middle->GetSphereCenter() + middle->GetHubDir() * (2 * kBall) + Point(0, 0, side * c.gap / 2);
      triangles.AddTriangle(edge - across, edge + across, edge + along + across);
      triangles.AddTriangle(edge - across, edge + along + across, edge + along - across);
    }
    setup.AddTriangles(triangles);
    const auto counter = misc::MakeAutoPointer<Counter>();
    setup.params.progress = counter;
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    EXPECT_TRUE(slice->IsIncomplete());
    EXPECT_EQ(slice->GetLength() > 0, c.gap > 0);
    EXPECT_GE(slice->GetLength(), c.gap - 2 * kBall);
    EXPECT_LT(counter->count, c.mostMaps);
  }
}

}  // namespace
