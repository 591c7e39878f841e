#include "toolpathstrategies/multiblade/tilting/krcutchecker.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/tilting/tests/millsetup.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;
using mathdef::kDegToRad;

// The edges of a plate, seen from the ball, run between the points of which the map was made.
TEST(CutChecker, DirectionsForEndsOfCutsAreFreeBetweenThePointsOfTheMap) {
  const Channel channel;
  MillSetup setup;
  setup.SetLeadLimits(-45, 45);
  const Point a(16, 0, 45), b(16, 0, 55), c(40, 0, 50);
  cadcam::krTriangleCollector<double> triangles(1e-9);
  triangles.AddTriangle(a, b, c);
  setup.AddTriangles(triangles);
  const krNewTilterInterface tilter(setup.params);

  for (double t = 46; t <= 54; t += 0.25) {
    const auto position = channel.MakePosition(0, t);
    position->SetCutDir({0, 0, 1});
    const auto region = tilter.GetCollisionRegion(*position);
    for (const double azimuth : {-0.05, 0.05}) {
      const krAnglePair wanted{azimuth, 90 * kDegToRad};
      const auto direction = tilter.FindFreeDirection(*position, region, wanted);
      ASSERT_TRUE(direction);
      double depth = 0;
      for (double u = 0; u <= 1; u += 0.005) {
        for (double v = 0; v <= 1; v += 0.02) {
          const Point way = a + (b - a) * v + (c - a - (b - a) * v) * u - position->GetSphereCenter();
          depth = std::max(depth, Channel::kBallRadius - way.Cross(*direction).Length());
        }
      }
      EXPECT_LT(depth, 2 * kTolerance) << "at " << t;
      const Point nearest = DirectionFromAngles(tilter.GetFrame(), FindNearestPoint(region, wanted).point);
      EXPECT_GT(direction->Dot(nearest), std::cos(5 * kDegToRad));
    }
  }
}

// While the ball goes straight, the tip of a tool that turns goes round it, and the holder comes down farther
// than if the tip went straight.
TEST(CutChecker, MovesThatTurnTheToolLeadItsBall) {
  constexpr double kRadius = 8, kHolderStart = 60, kLead = 30 * kDegToRad;
  const Channel channel;
  for (const bool isInTheWay : {false, true}) {
    MillSetup setup({0, 0, 1}, kRadius, kHolderStart);
    const auto slice = MakeLeaningSlice(channel, 49, 51, 2, [](double t) { return t < 50 ? -kLead : kLead; });
    krCut& cut = *slice->front();
    ASSERT_EQ(cut.size(), 2);
    cut.SetHeights();
    const krToolPosition& first = *cut.front();
    const Point up = first.GetHubDir(), side = up.Cross(first.GetCutDir());
    const Point middle = (first.GetSphereCenter() + cut.back()->GetSphereCenter()) / 2;
    const double height = kHolderStart + (isInTheWay ? 0.5 : -0.5) * kRadius * (1 - std::cos(kLead));
    AddObstacle(setup, middle + up * height + side * ((kRadius + kHolderRadius) / 2));
    krPositionTiltInfos infos(false);
    EXPECT_EQ(krCutChecker(krNewTilter(setup.params)).CheckMovesBetweenNeighbours(cut, infos), !isInTheWay);
  }
}

// A ball that lies in the part touches it however the tool leans: no direction is left to try.
TEST(CutChecker, MapsOfBallsInThePartAreEmptySoon) {
  MillSetup setup({0, 0, 1}, 3, 60);
  cadcam::krTriangleCollector<double> floor(1e-9);
  floor.AddTriangle({-0.5, -0.5, 0}, {0.5, -0.5, 0}, {0, 0.5, 0});
  setup.AddTriangles(floor);
  const auto position = std::make_shared<krToolPosition>();
  position->SetSphereCenter({0, 0, 2.9});
  position->SetToolDir({0, 0, 1});
  position->SetHubDir({0, 0, 1});
  krPositionTiltInfo info(*position, false);
  info.rawMap.AddCrossSection(-mathdef::kPi, {0.1, 0.9});
  info.rawMap.AddCrossSection(mathdef::kPi, {});

  const krNewTilter tilter(setup.params);
  EXPECT_FALSE(krCutChecker(tilter).FindFreeDirection(*position, {0, 0.5}, info));
  EXPECT_TRUE(info.rawMap.IsEmpty());
}

// The ball lies a hair deeper in a wall than the tolerance, as it may. No map tells of the wall.
TEST(CutChecker, ShanksDontLeanIntoWhatTheirBallRestsOn) {
  constexpr double kRadius = 3, kHeight = 10;
  MillSetup setup({0, 0, 1}, kRadius, 60);
  cadcam::krTriangleCollector<double> wall(1e-9);
  wall.AddTriangle({0, -10, -10}, {0, 10, -10}, {0, 0, kHeight});
  setup.AddTriangles(wall);
  krToolPosition position;
  position.SetSphereCenter({kRadius - 1.1 * kTolerance, 0, 0});
  collMap::krSweepPolySet all;
  all.AddCrossSection(-mathdef::kPi, {0.001, 1});
  all.AddCrossSection(mathdef::kPi, {});

  const krNewTilterInterface tilter(setup.params);
  for (const double degrees : {-5.0, -0.2, 0.2, 5.0}) {
    const Point wanted(std::sin(degrees * kDegToRad), 0, std::cos(degrees * kDegToRad));
    const auto found =
        tilter.FindFreeDirection(position, all, AnglesFromDirection(tilter.GetFrame(), wanted));
    ASSERT_TRUE(found) << degrees;
    const double depth = kRadius - (Point(0, 0, kHeight) - position.GetSphereCenter()).Cross(*found).Length();
    EXPECT_LT(depth, 1.5 * kTolerance) << degrees;
    EXPECT_GT(found->Dot(wanted), std::cos((degrees > 0 ? 0.01 : 11) * kDegToRad)) << degrees;
  }
}

// The ball rolls over the ridge of a roof, which the cut tells by what was taken out between two positions.
// The tool goes straight there: no deeper into the ridge than the ball may lie between positions.
TEST(CutChecker, StraightWaysOfBentCutsKeepOffThePart) {
  constexpr double kRadius = 3, kSlack = 1e-3, kDeeper = 0.02;
  MillSetup setup({0, 0, 1}, kRadius, 60);
  setup.params.impellerSize = 1000;
  cadcam::krTriangleCollector<double> roof(1e-9);
  for (const double x : {-10.0, 10.0}) roof.AddTriangle({0, -10, 0}, {0, 10, 0}, {x, 0, -10});
  setup.AddTriangles(roof);

  krCut cut;
  for (int degrees = -45; degrees <= 45; ++degrees) {
    const double a = degrees * kDegToRad, reach = kRadius + kTolerance + kSlack;
    cut.push_back(std::make_shared<krToolPosition>());
    cut.back()->SetSphereCenter({reach * std::sin(a), 0, reach * std::cos(a)});
    cut.back()->SetToolDir({0, 0, 1});
    cut.back()->SetHubDir({0, 0, 1});
    cut.back()->SetCutDir({1, 0, 0});
  }
  cut.MovePositionsToReservoir(cut.begin(), std::prev(cut.end()));
  ASSERT_EQ(cut.size(), 2);
  cut.SetHeights();
  krPositionTiltInfos infos(false);
  for (const auto& position : cut) infos[position].hasMap = true;

  const krNewTilter tilter(setup.params);
  krCutChecker checker(tilter);
  int passes = 0;
  while (!checker.CheckGapsBetweenSamples(cut, infos)) ASSERT_LT(++passes, 20);
  EXPECT_LT(cut.size(), 40);
  for (auto to = std::next(cut.begin()); to != cut.end(); ++to) {
    const Point middle = ((*std::prev(to))->GetSphereCenter() + (*to)->GetSphereCenter()) / 2;
    EXPECT_GT(std::hypot(middle.x, middle.z), kRadius + kTolerance - kDeeper - kSlack);
    EXPECT_FALSE(infos[*to].splitBefore);
  }
}

// The ball hardly moves, or not at all, while a long tool turns from one side of a peg to the other.
TEST(CutChecker, ToolsThatTurnAtOnePlaceKeepOffWhatStandsBetween) {
  constexpr double kRadius = 3, kTurn = 4.2 * kDegToRad;  // as far as the shank just passes
  const std::pair<bool, double> cases[] = {{true, 0.2}, {false, 0.2}, {true, 0}, {false, 0}};
  for (const auto& [isInTheWay, away] : cases) {
    SCOPED_TRACE(away);
    MillSetup setup({0, 0, 1}, kRadius, 60);
    AddObstacle(setup, {0, isInTheWay ? 2.5 : 4, 30});
    krCut cut;
    for (const double side : {-1, 1}) {
      cut.push_back(std::make_shared<krToolPosition>());
      cut.back()->SetSphereCenter({away * side * kTolerance, 0, 0});
      cut.back()->SetToolDir({std::sin(side * kTurn), 0, std::cos(kTurn)});
      cut.back()->SetHubDir({0, 0, 1});
      cut.back()->SetCutDir({1, 0, 0});
      ASSERT_FALSE(
          setup.checker->CheckPosition(CreateToolTipFrame(*setup.params.staticPosCreator, *cut.back())));
    }
    cut.SetHeights();
    krPositionTiltInfos infos(false);
    for (const auto& position : cut) infos[position].hasMap = true;
    const krNewTilter tilter(setup.params);
    EXPECT_EQ(krCutChecker(tilter).CheckGapsBetweenSamples(cut, infos), !isInTheWay);
    EXPECT_EQ(cut.size() > 2 || infos[cut.back()].splitBefore, isInTheWay);
  }
}

// The holder's rim passes the corner of a clamp: it touches it on a short part of the way only.
TEST(CutChecker, HoldersPassNoCornersBetweenTwoPositions) {
  constexpr double kRadius = 3, kHolderStart = 60, kWay = 0.6;
  for (const bool isInTheWay : {true, false}) {
    MillSetup setup({0, 0, 1}, kRadius, kHolderStart);
    const double first = isInTheWay ? 0.3 : 0.45, last = isInTheWay ? 0.45 : 0.3;
    const Point corner(kHolderRadius + first * kWay, 0, kHolderStart + last * kWay);
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle(corner, corner + Point(1, 0.1, -1), corner + Point(1, -0.1, -1));
    setup.AddTriangles(triangles);
    krCut cut;
    for (const double place : {0.0, kWay}) {
      cut.push_back(std::make_shared<krToolPosition>());
      cut.back()->SetSphereCenter({place, 0, place});
      cut.back()->SetToolDir({0, 0, 1});
      cut.back()->SetHubDir({0, 0, 1});
      cut.back()->SetCutDir(Point(1, 0, 1).Normalized());
    }
    cut.SetHeights();
    krPositionTiltInfos infos(false);
    for (const auto& position : cut) infos[position].hasMap = true;
    const krNewTilter tilter(setup.params);
    EXPECT_EQ(krCutChecker(tilter).CheckGapsBetweenSamples(cut, infos), !isInTheWay);
  }
}

}  // namespace
