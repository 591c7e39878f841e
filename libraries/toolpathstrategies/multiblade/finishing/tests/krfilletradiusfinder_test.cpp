/*
 * Builds small synthetic scenes and checks two helpers of blade finishing against results known
 * from the geometry. For the fillet radius, a flank with a rounded foot is made as a mesh, put
 * into a ball collision checker, and the radius found from a position in the channel must be the
 * one the mesh was made with, in either unit. For the longest slices, closed loops of different
 * length go into a layer, and the roughing area must hold the longest usable side for the right
 * and for the left.
 */
#include "toolpathstrategies/multiblade/finishing/krfilletradiusfinder.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/finishing/krfindlongestonsurfaceslices.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using Point = krToolPosition::Point;

constexpr double kHub = 100;

// The flank of a blade at y = 0 on a cylinder about z, and its fillet; the channel lies at y > 0, or at y <
// 0. All is made smaller by the unit.
misc::krAutoPointer<cc::CollOptMesh> MakeFlank(double fillet, double side, double unit) {
  constexpr int kSteps = 60;
  // The fillet's centre stands at y = fillet and at a distance of hub plus fillet from the axis,
  // so that its circle touches the cylinder from outside. For a fillet of 12, x is the root of 112
  // * 112 - 12 * 12, about 111.36.
  const double x = std::sqrt((kHub + fillet) * (kHub + fillet) - fillet * fillet);
  // The arc begins in the direction from its centre to the axis, where it meets the hub, and ends
  // straight below the centre, where y is 0 and the flank goes on without a kink.
  const double from = mathdef::kPi + std::atan2(fillet, x), to = 1.5 * mathdef::kPi;
  std::vector<Point> profile;
  for (int i = 0; i <= kSteps; ++i) {
    const double a = from + (to - from) * i / kSteps;
    profile.push_back({x + fillet * std::cos(a), side * fillet * (1 + std::sin(a)), 0});
  }
  profile.push_back({x + 80, 0, 0});
  // Scaling comes last, so that the metric and the inch mesh have the same shape and the same
  // number of steps.
  for (Point& point : profile) point = point / unit;
  cadcam::krTriangleCollector<double> triangles(1e-9);
  const Point up(0, 0, 100 / unit);
  for (size_t i = 1; i < profile.size(); ++i) {
    triangles.AddTriangle(profile[i - 1], profile[i], profile[i] + up);
    triangles.AddTriangle(profile[i - 1], profile[i] + up, profile[i - 1] + up);
  }
  auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Units::Metric);
  mesh->Assign(triangles);
  return misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector<cc::CollOptMesh::Mesh>{mesh});
}

// Runs one search with all lengths divided by the unit and multiplies the result by it again, so
// callers compare in one unit throughout. A fillet of 0 adds no mesh at all. The mesh goes in with
// minus the set-back and the finder is told the set-back itself, so the expected result stays the
// fillet's own radius.
double FindRadius(double fillet, double side, double setBack, double unit) {
  const auto space =
      misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1), Point(1, 0, 0));
  const auto contour = misc::MakeAutoPointer<krCachedContour>(
      krContour::FromPoints({{kHub / unit, 0}, {kHub / unit, 100 / unit}}));
  const auto checker = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, 3 / unit);
  if (fillet > 0) checker->AddMesh(MakeFlank(fillet, side, unit), -setBack / unit);
  krToolPosition position;
  position.SetT(50 / unit);
  // At the hub's radius of 100 the ball starts about 20 beside the flank, on the side where the
  // fillet is.
  position.SetAngleAroundPart(side * 0.2);
  position.flank = side > 0 ? krFlank::Right : krFlank::Left;
  return krFilletRadiusFinder(checker, contour, space, setBack / unit).FindRadiusAtPosition(position) * unit;
}

TEST(krFilletRadiusFinder, FindsFilletsOfAnySize) {
  for (const double fillet : {1.0, 2.5, 4.0, 12.0}) {
    for (const auto& [side, setBack] : {std::pair(1.0, 0.0), {-1.0, 0.0}, {1.0, 0.01}}) {
      const double found = FindRadius(fillet, side, setBack, 1);
      EXPECT_NEAR(found, fillet, 0.02 * fillet);
      EXPECT_NEAR(found, FindRadius(fillet, side, setBack, 25.4), 1e-8);  // in inch
    }
  }
  EXPECT_EQ(FindRadius(0, 1, 0, 1), 0);  // nothing to touch: the search ends
}

TEST(krFindLongestOnSurfaceSlices, TakesTheLongestOfEachSide) {
  const Channel channel;
  krImpellerLayer layer;
  // A layer without blades yields no area instead of an empty one.
  EXPECT_FALSE(krFindLongestOnSurfaceSlices::CreateRoughingArea(layer));
  for (const double size : {20.0, 30.0, 25.0}) {
    auto loop = std::make_shared<krCut>();
    for (int i = 0; i <= 100; ++i) {
      // The remainder makes the last position repeat the first one exactly, which closes the loop.
      const double a = 2 * mathdef::kPi * (i % 100) / 100;
      loop->push_back(channel.MakePosition(1 + 0.2 * std::cos(a), 50 + size * std::sin(a)));
      // The longest one has left the surface at its left.
      loop->back()->SetOnSurface(size < 30 || std::cos(a) >= 0);
    }
    loop->SetClosed(true);
    layer.GetBlades().push_back(std::make_shared<krBlade>());
    layer.GetBlades().back()->push_back(std::make_shared<krSlice>());
    layer.GetBlades().back()->front()->SetType(krSliceType::AllAroundCounterClockwise);
    layer.GetBlades().back()->front()->push_back(loop);
  }
  const auto area = krFindLongestOnSurfaceSlices::CreateRoughingArea(layer);
  ASSERT_TRUE(area);
  // The loop of 30 is on the surface only where the cosine isn't negative, at the larger angles,
  // so it wins on the right alone. On the left the next longest, 25, has to take its place.
  const std::pair<double, double> expected[] = {{0, 30}, {1, 25}};
  for (const auto& [place, size] : expected) {
    double lowest, highest;
    const krSlice& slice = *area->at(place);
    ASSERT_TRUE(slice.GetExtremeTs(lowest, highest));
    EXPECT_NEAR(highest - lowest, 2 * size, 0.1);
    // Each loop rises in t on its right and falls on its left, yet both sides must come out in the
    // same direction.
    EXPECT_TRUE(slice.IsTrailingToLeading());
    EXPECT_EQ(slice.IsRight(), place == 0);
  }
}

}  // namespace
