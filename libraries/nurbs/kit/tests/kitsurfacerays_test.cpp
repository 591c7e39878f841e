/*
 * Tests SurfaceRays, which is built once from a surface and then asked by FindHits where a ray
 * meets it. The hits come as points with their surface parameters, in order along the ray and only
 * ahead of its origin. Surfaces with a known shape, made by revolving lines and arcs or from rows,
 * give the expected places by sampling or by plain geometry. The last test times only the
 * building, on two sizes of a wavy surface.
 */
#include "nurbs/kit/kitsurfacerays.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <ctime>
#include <limits>
#include <random>

#include "nurbs/kit/kitbuildsurface.h"
#include "nurbs/kit/kitconics.h"

namespace {

using namespace kit;

// A ring of radius 30 and 10 round the z axis.
Surface MakeRing() {
  const Curve circle = MakeEllipticArc({{30, 0, 0}, {1, 0, 0}, {0, 0, 1}}, 10, 10, 0, 360).value;
  return MakeRevolvedSurface({}, {0, 0, 1}, circle, 0, 360).value;
}
// Positive outside.
double GetHeight(const Point& p) {
  // The distance from the circle in the middle of the tube, less the tube's radius: (30, 0, 0)
  // gives -10, (40, 0, 0) gives 0.
  return std::hypot(std::hypot(p.x, p.y) - 30, p.z) - 10;
}

TEST(KitSurfaceRays, FindEveryPassThroughARing) {
  const Surface ring = MakeRing();
  const SurfaceRays rays(ring);
  std::mt19937 random(5);
  std::uniform_real_distribution<double> place(-45, 45), way(-1, 1);
  int hits = 0;
  for (int run = 0; run < 300; ++run) {
    const Point origin(place(random), place(random), place(random)),
        direction = Point(way(random), way(random), way(random)).Normalized();
    // The changes of side along the ray, in steps of a fortieth.
    std::vector<double> expected;
    // Only for the message of a failure: a tiny value hints at a grazing ray whose two hits fall
    // between two samples.
    double closest = 1e9;
    // The samples reach 149.975. An origin is at most 78 from the centre and the ring at most 40,
    // so no hit lies beyond them.
    for (int i = 1; i < 6000; ++i) {
      const double last = GetHeight(origin + (i - 1) * 0.025 * direction),
                   next = GetHeight(origin + i * 0.025 * direction);
      closest = std::min(closest, last * next > 0 ? std::abs(next) : 1e9);
      if (last * next < 0) expected.push_back((i - 0.5) * 0.025);
    }
    // The length of 3 shows that a direction needn't be normalized.
    const std::vector<Foot> found = rays.FindHits(origin, 3 * direction);
    ASSERT_EQ(found.size(), expected.size()) << run << " " << closest;
    for (size_t i = 0; i < found.size(); ++i) {
      // The middle of a step is at most 0.0125 from the true change of side. Comparing by index
      // also checks the order of the hits.
      EXPECT_NEAR((found[i].point - origin).Dot(direction), expected[i], 0.013);
      EXPECT_LT(direction.Cross(found[i].point - origin).Length(), 1e-7);
      EXPECT_EQ(found[i].point, Evaluate(ring, found[i].u, found[i].v));
    }
    hits += int(found.size());
  }
  // Rays that all miss would pass the checks above with empty lists.
  EXPECT_GT(hits, 100);
}

// Two hits close to each other.
TEST(KitSurfaceRays, GrazingRaysMeetTheSurfaceTwice) {
  const Surface ring = MakeRing();
  const SurfaceRays rays(ring);
  for (const double depth : {1.0, 0.1, 1e-2, 1e-3, 1e-4}) {
    for (const double angle : {0.3, 1.1, 2.9}) {
      const Point outwards(std::cos(angle), std::sin(angle), 0), along(-outwards.y, outwards.x, 0);
      // In the plane z = 0 the ray runs at 40 - depth from the centre, so it cuts a chord off the
      // outer circle of radius 40. Half of it is the root of 40² - (40 - depth)² = depth * (80 -
      // depth): for a depth of 1e-4 the hits are only 0.18 apart.
      const std::vector<Foot> hits = rays.FindHits((40 - depth) * outwards - 50 * along, along);
      ASSERT_EQ(hits.size(), 2) << depth << " " << angle;
      EXPECT_NEAR((hits[1].point - hits[0].point).Length(), 2 * std::sqrt(depth * (80 - depth)), 1e-6);
    }
  }
}

TEST(KitSurfaceRays, SeamsAndPolesCountOnce) {
  const Surface sphere =
      MakeRevolvedSurface({}, {0, 0, 1}, MakeEllipticArc({{}, {1, 0, 0}, {0, 0, 1}}, 10, 10, -90, 90).value,
                          0, 360)
          .value;
  const SurfaceRays rays(sphere);
  // The ray enters at (10, 0, 0), where the turn both starts and ends: counted once for each side,
  // it would make three hits.
  EXPECT_EQ(rays.FindHits({20, 0, 0}, {-1, 0, 0}).size(), 2);
  EXPECT_EQ(rays.FindHits({0, 0, 0}, {1, 0, 0}).size(), 1);
  EXPECT_EQ(rays.FindHits({20, 0, 0}, {1, 0, 0}).size(), 0);
  // Passes the upper pole at a distance of 0.001 and the lower one at 0.003, where the surface's
  // pieces are very narrow.
  EXPECT_EQ(rays.FindHits({0, 0, 20}, {1e-4, 0, -1}).size(), 2);
  EXPECT_TRUE(rays.FindHits({0, 0, 20}, {}).empty());
}

// Nothing tells one hit from the next where the ray runs in the surface, or where this shrinks to a point.
TEST(KitSurfaceRays, RaysAlongTheSurfaceAndThroughPolesEnd) {
  const auto turn = [](const Point& start, const Point& end) {
    return MakeRevolvedSurface({}, {0, 0, 1}, MakeLine(start, end), 0, 360).value;
  };
  const Surface wall = MakeSurfaceOfRows(
      std::vector{MakeLine({0, 0, 0}, {10, 0, 0}), MakeLine({0, 0, 10}, {10, 0, 10})}, 1, {0, 0, 1, 1});
  // The waist is a hyperboloid, x² + y² = 100 + z². Besides the lines that were turned, it holds a
  // second set of straight lines, which cross both parameter directions.
  const Surface disk = turn({0, 0, 0}, {10, 0, 0}), cone = turn({0, 0, 10}, {10, 0, 0}),
                tube = turn({10, 0, 0}, {10, 0, 20}), waist = turn({10, -10, -10}, {10, 10, 10}),
                ball = MakeRevolvedSurface({}, {0, 0, 1},
                                           MakeEllipticArc({{}, {1, 0, 0}, {0, 0, 1}}, 10, 10, -90, 90).value,
                                           0, 360)
                           .value;
  const struct {
    const char* name;
    const Surface& surface;
    Point origin, direction, first, last;
  } cases[] = {
      {"in a wall", wall, {-5, 0, 5}, {1, 0, 0}, {0, 0, 5}, {10, 0, 5}},
      {"across a wall", wall, {-5, 0, 0}, {2, 0, 1}, {0, 0, 2.5}, {10, 0, 7.5}},
      {"along its border", wall, {-5, 0, 0}, {1, 0, 0}, {0, 0, 0}, {10, 0, 0}},
      {"in a disk", disk, {-15, 0, 0}, {1, 0, 0}, {-10, 0, 0}, {10, 0, 0}},
      {"in a disk, beside its middle", disk, {-15, 6, 0}, {1, 0, 0}, {-8, 6, 0}, {8, 6, 0}},
      {"through the middle of a disk", disk, {0, 0, 5}, {0, 0, -1}, {}, {}},
      {"aslant through the middle of a disk", disk, {1, 2, 3}, {-1, -2, -3}, {}, {}},
      {"along a cone", cone, {-15, 0, -5}, {1, 0, 1}, {-10, 0, 0}, {0, 0, 10}},
      {"through the tip of a cone", cone, {0, 0, 20}, {0, 0, -1}, {0, 0, 10}, {0, 0, 10}},
      {"touches the tip of a cone", cone, {-20, 0, 10}, {1, 0, 0}, {0, 0, 10}, {0, 0, 10}},
      {"along a tube", tube, {6, 8, -5}, {0, 0, 1}, {6, 8, 0}, {6, 8, 20}},
      {"through both poles of a ball", ball, {0, 0, 20}, {0, 0, -1}, {0, 0, 10}, {0, 0, -10}},
      {"aslant to both parameters", waist, {10, 20, -20}, {0, -1, 1}, {10, 10, -10}, {10, -10, 10}},
      {"right beside that", waist, {10 + 1e-9, 20, -20}, {0, -1, 1}, {10, 10, -10}, {10, -10, 10}},
  };
  // Only the ends of the common stretch are fixed, not the number of hits between them.
  for (const auto& [name, surface, origin, direction, first, last] : cases) {
    const std::vector<Foot> hits = SurfaceRays(surface).FindHits(origin, direction);
    ASSERT_FALSE(hits.empty()) << name;
    EXPECT_LT(Distance(hits.front().point, first), 1e-6) << name;
    EXPECT_LT(Distance(hits.back().point, last), 1e-6) << name;
    for (const Foot& hit : hits)
      EXPECT_LT(direction.Normalized().Cross(hit.point - origin).Length(), 1e-7) << name;
  }
  // With y = -z the equation of the waist leaves x² = 100, so this ray never meets it. At 1e-9
  // beside the line it still counts as in the surface, at 1e-6 no more.
  EXPECT_TRUE(SurfaceRays(waist).FindHits({10 + 1e-6, 20, -20}, {0, -1, 1}).empty());
}

// 36 times as many pieces; all points for each would take 216 times as long.
TEST(KitSurfaceRays, LargeSurfacesTakeNoLongerForEachPiece) {
  const auto measure = [](size_t count) {
    Surface surface{3, 3, count, count, {}, {0, 0, 0}, {}};
    // Three zeros, then 0 to count - 3, then the last value three times more: for 40 points 3 + 38
    // + 3 = 44 knots, which degree 3 needs.
    for (size_t i = 0; i + 2 < count; ++i) surface.knotsU.push_back(static_cast<double>(i));
    surface.knotsU.insert(surface.knotsU.end(), 3, surface.knotsU.back());
    surface.knotsV = surface.knotsU;
    for (size_t i = 0; i < count * count; ++i) {
      const double x = static_cast<double>(i / count), y = static_cast<double>(i % count);
      surface.net.push_back({x, y, std::sin(x) * std::sin(y), 1});
    }
    // The fastest of three runs is the one least disturbed by other work.
    std::clock_t best = std::numeric_limits<std::clock_t>::max();
    for (int run = 0; run < 3; ++run) {
      const std::clock_t start = std::clock();
      const SurfaceRays rays(surface);
      best = std::min(best, std::clock() - start);
    }
    return static_cast<double>(best);
  };
  EXPECT_LT(measure(240), 100 * measure(40));
}

}  // namespace
