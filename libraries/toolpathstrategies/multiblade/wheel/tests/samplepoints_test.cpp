// Points all over meshes.
#include "toolpathstrategies/multiblade/wheel/samplepoints.h"

#include <gtest/gtest.h>

#include <atomic>
#include <numbers>
#include <random>

#include "cadcam/mesh/tests/testmeshes.h"

namespace {

using meshtools::krMeshPointer;
using Point = cadcam::krTPoint3d<double>;

TEST(SamplePoints, LeavesNoGaps) {
  std::mt19937 random(1);
  // The fixed seed gives the same triangles and test points in each run, so a failure can be
  // repeated.
  std::uniform_real_distribution<double> coordinate(0, 20);
  const auto getPoint = [&] { return Point(coordinate(random), coordinate(random), coordinate(random)); };
  const collMap::krVirtualRotator rotator({1, 2, 3});
  for (int i = 0; i < 100; ++i) {
    const Point a = getPoint(), b = getPoint(), c = getPoint();
    const krMeshPointer mesh(
        new cadcam::krTMesh<double>({a, b, c}, {{0, 1, 2}}, measures::krUnitsFactory::Metric));
    const std::vector<Point> points = RotConfSpace::SamplePoints(1, rotator, {mesh});
    // In a triangle no point is farther from a corner than its longest edge by the root of 3.
    for (int k = 0; k < 30; ++k) {
      double u = coordinate(random) / 20, v = coordinate(random) / 20;
      // Folds the far half of the square back into the triangle: (0.8, 0.6) becomes (0.2, 0.4).
      if (u + v > 1) u = 1 - u, v = 1 - v;
      // The samples come back rotated, so the test point has to be turned the same way before
      // distances mean anything.
      const Point p = rotator.Rotate(a + (b - a) * u + (c - a) * v);
      double nearest = 1e308;
      for (const Point& q : points) nearest = std::min(nearest, Distance(p, q));
      EXPECT_LE(nearest, 0.7 / std::sqrt(3.0) + 1e-9);
    }
  }
}

// Seen from a ball of 50 mm, a table of 2 m has no gaps wider than a degree, or than the length.
TEST(SamplePoints, LieFartherApartFarAway) {
  constexpr double kRadius = 50, kLength = 0.5;
  // Inside the ball the distance is 0, so there the length alone sets the spacing.
  const auto getDistance = [](const Point& p) { return std::max(0.0, p.Length() - kRadius); };
  const krMeshPointer table(
      new cadcam::krTMesh<double>({{-1000, -600, -60}, {1000, -600, -60}, {0, 1200, -60}}, {{0, 1, 2}},
                                  measures::krUnitsFactory::Metric));
  const std::vector<Point> points = RotConfSpace::SamplePoints(kLength, collMap::krVirtualRotator({0, 0, 1}),
                                                               {table}, nullptr, getDistance);
  EXPECT_LT(points.size(), 500'000);  // were all as close, there would be 15 million
  std::mt19937 random(1);
  std::uniform_real_distribution<double> side(-1, 1);
  for (int i = 0; i < 300; ++i) {
    // Squaring draws the points towards the middle, where the spacing changes over. They stay on
    // the table, which at y = 400 still reaches 444 to either side.
    const double reach = 400 * std::pow(side(random), 2);
    const Point p(reach * side(random), reach * side(random), -60);
    double nearest = 1e308;
    for (const Point& q : points) nearest = std::min(nearest, Distance(p, q));
    // The gap allowed by the length is 0.35 before the division. A degree exceeds that from a
    // distance of about 20 on, which is 70 from the origin.
    EXPECT_LE(nearest, std::max(0.7 * kLength, getDistance(p) * std::numbers::pi / 180) / std::sqrt(3.0));
  }
}

TEST(SamplePoints, HasEachPointOfAMeshOnce) {
  const krMeshPointer torus(new cadcam::krTMesh<double>(cadcam::test::MakeTorus(60, 30)));
  const krMeshPointer soup(new cadcam::krTMesh<double>(cadcam::test::MakeSoup(*torus)));
  const collMap::krVirtualRotator rotator({0, 0, 5});
  // This axis leaves points exactly as they are, so the rotation adds no rounding to the
  // comparisons below.
  EXPECT_EQ(rotator.Rotate({1, 2, 3}), Point(1, 2, 3));
  std::vector<Point> points = RotConfSpace::SamplePoints(0.4, rotator, {soup});
  // Exact equality, order included: the result may not depend on how the triangles refer to their
  // corners.
  EXPECT_EQ(points, RotConfSpace::SamplePoints(0.4, rotator, {torus}));
  EXPECT_TRUE(std::ranges::is_sorted(points));
  // Looking at neighbours is enough to find duplicates because the points are sorted.
  EXPECT_EQ(std::ranges::adjacent_find(points), points.end());
  EXPECT_EQ(RotConfSpace::SamplePoints(100, rotator, {torus, torus}).size(), 2 * 60 * 30);
  EXPECT_THROW(RotConfSpace::SamplePoints(0, rotator, {torus}), misc::krException);
}

// A fine tool makes millions of points of a single triangle: the host needn't wait until all are there.
TEST(SamplePoints, CanBeCancelledWhileTheyAreMade) {
  struct Cancelled : interact::krUpdateHandlerExecutant {
    Cancelled() : krUpdateHandlerExecutant(L"", nullptr, nullptr, {}, nullptr, 0, 0, 1) {}
    void CheckAbort() override {
      // The first call passes, so a single check before the work starts wouldn't end it. The one
      // triangle must lead to at least two calls.
      if (++calls == 2) throw misc::krException(6000, L"Stopped");
    }
    // Atomic, so that the count holds even if several threads check at once.
    std::atomic<int> calls = 0;
  } cancelled;
  const krMeshPointer mesh(new cadcam::krTMesh<double>({{0, 0, 0}, {500, 0, 0}, {0, 500, 0}}, {{0, 1, 2}},
                                                       measures::krUnitsFactory::Metric));
  EXPECT_THROW(RotConfSpace::SamplePoints(1, collMap::krVirtualRotator({0, 0, 1}), {mesh}, &cancelled),
               misc::krException);
}

}  // namespace
