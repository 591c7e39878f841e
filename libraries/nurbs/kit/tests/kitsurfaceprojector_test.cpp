/*
 * Looks for the nearest places on surfaces and compares them with dense samples or with exact
 * answers from curves. Hills, a roof, thin blades and tips each pose a case where a search from
 * coarse samples could settle on the wrong side. The tests read the first foot as the nearest, and
 * they pass a huge range where some foot must be found.
 */
#include "nurbs/kit/kitsurfaceprojector.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "nurbs/kit/kitbuildsurface.h"
#include "nurbs/kit/kitcurvesearch.h"
#include "nurbs/kit/kitfit.h"

namespace {

using namespace kit;

// Bicubic hills of height 12 over 100 x 100, 5 x 5 spans.
Surface MakeHills() {
  Surface surface{3, 3, 8, 8, {}, {0, 0, 0, 0, 1, 2, 3, 4, 5, 5, 5, 5}, {0, 0, 0, 0, 1, 2, 3, 4, 5, 5, 5, 5}};
  for (int i = 0; i < 8; ++i) {
    for (int j = 0; j < 8; ++j) {
      // The net reaches heights up to 12, and the surface stays between its highest and lowest
      // control points because all weights are equal.
      surface.net.push_back(ToControlPoint({100.0 * i / 7, 100.0 * j / 7, 12 * std::sin(2.1 * i + j * j)}));
    }
  }
  return surface;
}

class KitSurfaceProjector : public testing::TestWithParam<int> {};

INSTANTIATE_TEST_SUITE_P(Degree, KitSurfaceProjector, testing::Values(1, 3));

TEST_P(KitSurfaceProjector, FindsTheNearestPlace) {
  Surface surface = MakeHills();
  if (GetParam() == 1) {  // facets
    surface.degreeU = surface.degreeV = 1;
    // The net keeps its 8 by 8 points, so degree 1 needs 8 + 1 + 1 = 10 knots. They still run from
    // 0 to 5, which the samples below rely on.
    surface.knotsU = surface.knotsV = {0, 0, 1, 1.5, 2, 3, 3.5, 4, 5, 5};
  }
  const SurfaceProjector projector(surface);
  std::vector<double> fine;
  for (int i = 0; i <= 400; ++i) fine.push_back(i / 80.0);
  const std::vector<Point> samples = EvaluateGrid(surface, fine, fine);
  std::mt19937 random(3);
  std::uniform_real_distribution<double> place(-20, 120), height(-50, 50);
  int missed = 0;
  for (int run = 0; run < 500; ++run) {
    // The points reach 20 beyond the borders and far above and below the hills, so borders and
    // corners are nearest for some of them.
    const Point point(place(random), place(random), height(random));
    double nearest = 1e9;
    for (const Point& sample : samples) nearest = std::min(nearest, (sample - point).Length());
    const std::vector<Foot> feet = projector.FindFeet(point, 1e9);
    ASSERT_FALSE(feet.empty());
    EXPECT_EQ(feet[0].point, Evaluate(surface, feet[0].u, feet[0].v));
    // Counts answers that are worse than the best of the 401 by 401 samples. One such miss in 500
    // is accepted for each degree.
    missed += (feet[0].point - point).Length() > nearest + 1e-6;
  }
  EXPECT_LE(missed, 1);
}

TEST(KitSurfaceProjectors, PointsOfTheSurfaceAreTheirOwnFeet) {
  const Surface surface = MakeHills();
  const SurfaceProjector projector(surface);
  for (double u : {0.0, 0.3, 2.5, 4.9}) {
    for (double v : {0.01, 1.7, 3.3, 5.0}) {
      const std::vector<Foot> feet = projector.FindFeet(Evaluate(surface, u, v), 1e-3);
      ASSERT_FALSE(feet.empty());
      EXPECT_NEAR(feet[0].u, u, 1e-7);
      EXPECT_NEAR(feet[0].v, v, 1e-7);
    }
  }
  // The hills end at height 12, so the point at 100 is at least 88 away, well beyond the range of
  // 30.
  EXPECT_TRUE(projector.FindFeet({50, 50, 100}, 30).empty());
}

TEST(KitSurfaceProjectors, FindsBothSidesOfAnEdge) {
  // A roof over x from 0 to 10, with its ridge at x = 7, closer to samples than anything of the slopes.
  const Surface roof{1,
                     1,
                     3,
                     2,
                     {{0, 0, 0, 1}, {0, 9, 0, 1}, {7, 0, 7, 1}, {7, 9, 7, 1}, {10, 0, 4, 1}, {10, 9, 4, 1}},
                     {0, 0, 1, 2, 2},
                     {0, 0, 1, 1}};
  const SurfaceProjector projector(roof);
  const Curve profile{1, {{0, 0, 0, 1}, {7, 0, 7, 1}, {10, 0, 4, 1}}, {0, 0, 1, 2, 2}};
  for (double x = 0.1; x < 10; x += 0.3) {
    // The slope rises to 7 at x = 7 and falls to 4 at x = 10, so each place lies on the roof and
    // its distance must be zero.
    const Point place(x, 4, x < 7 ? x : 14 - x);
    const std::vector<Foot> feet = projector.FindFeet(place, 1);
    ASSERT_FALSE(feet.empty()) << x;
    EXPECT_LT((feet[0].point - place).Length(), 1e-9) << x;
    // The profile lies at y = 0, and the offset of 4 in y is perpendicular to it. So its nearest
    // point has the same x and z.
    EXPECT_LT((FindClosestPoint(profile, place).point - Point(x, 0, place.z)).Length(), 1e-9) << x;
  }
}

// Its border is rounder than the samples are dense. The answer comes from lines through many points of it.
TEST(KitSurfaceProjectors, FindsTheNearerSideOfThinBlades) {
  constexpr int kLines = 2000;
  const double length = 50, height = 40;
  std::mt19937 random(1);
  std::uniform_real_distribution<double> offset(-0.5, 0.5), place(0, height);
  int missed = 0;
  for (const double width : {1.0, 1.6, 2.2, 2.8}) {
    std::vector<Point> section;
    for (int i = 0; i <= 20; ++i) {
      // i % 20 makes the last point equal to the first and closes the section. The shift of 0.3
      // steps, 5.4 degrees, keeps the points off the very ends. With a width of 1 the ellipse has
      // a radius of just 0.5 * 0.5 / 25 = 0.01 there.
      const double angle = std::numbers::pi * (i % 20 + 0.3) / 10;
      section.emplace_back(length / 2 * std::cos(angle), width / 2 * std::sin(angle), 0);
    }
    const Curve low = Interpolate(section, 3).value;
    Curve high = low;
    // The upper section is a copy of the lower one, so the blade stands upright and its lines run
    // along z.
    for (cadcam::krControlPoint& p : high.points) p.z = height;
    const Surface blade = MakeSkinSurface(std::array{low, high}, 1).value;
    const SurfaceProjector projector(blade);
    std::vector<Point> lines;
    for (int i = 0; i <= kLines; ++i) lines.push_back(Evaluate(low, 1.0 * i / kLines));
    for (int run = 0; run < 1000; ++run) {
      // Odd and even runs take turns between the two ends of the section.
      const double end = run % 2 ? -length / 2 : length / 2;
      const Point point(end + offset(random), offset(random), place(random));
      double nearest = INFINITY;
      // Each point has a height within the blade, so its nearest place lies at the same height and
      // the distance in x and y is enough.
      for (const Point& p : lines) nearest = std::min(nearest, std::hypot(p.x - point.x, p.y - point.y));
      missed += (projector.FindFeet(point, 1e9)[0].point - point).Length() > nearest + 1e-6;
    }
  }
  EXPECT_EQ(missed, 0);
}

// Beside a tip all ways look the same from there, but only few of them come nearer.
TEST(KitSurfaceProjectors, FindsTheSidesOfTips) {
  const struct {
    const char* name;
    std::vector<Point> profile;  // turns round z
  } cases[] = {{"flat", {{10, 0, 0}, {0, 0, 3}}},
               {"sharp", {{0, 0, 20}, {4, 0, 0}}},
               {"two tips", {{0, 0, -4}, {8, 0, 0}, {0, 0, 5}}},
               {"hourglass", {{5, 0, -10}, {0, 0, 0}, {7, 0, 10}}}};
  std::mt19937 random(5);
  std::uniform_real_distribution<double> offset(-3, 3);
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    Curve profile{1, {}, {0}};
    for (const Point& p : row.profile) {
      // The knot is pushed before its point, so it gets the index of that point; three points give
      // 0, 0, 1, 2, 2.
      profile.knots.push_back(static_cast<double>(profile.points.size()));
      profile.points.push_back(ToControlPoint(p));
    }
    profile.knots.push_back(profile.knots.back());
    const Surface surface = MakeRevolvedSurface({}, {0, 0, 1}, profile, 0, 360).value;
    const SurfaceProjector projector(surface);
    for (const Point& tip : row.profile) {
      // Points off the axis turn into circles; those on it are the tips.
      if (tip.x > 0) continue;
      for (int run = 0; run < 1000; ++run) {
        const Point point = tip + Point(offset(random), offset(random), offset(random));
        // Turning the point into the plane of the profile keeps its distance from the surface:
        // (1.5, 2, z) becomes (2.5, 0, z). The nearest point of the profile then gives the exact
        // answer.
        const Point unrolled(std::hypot(point.x, point.y), 0, point.z);
        const double nearest = (FindClosestPoint(profile, unrolled).point - unrolled).Length();
        const std::vector<Foot> feet = projector.FindFeet(point, 1e9);
        ASSERT_FALSE(feet.empty());
        EXPECT_NEAR((feet[0].point - point).Length(), nearest, 1e-5);
      }
    }
  }
}

}  // namespace
