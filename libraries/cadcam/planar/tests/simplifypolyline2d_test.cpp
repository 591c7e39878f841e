/*
 * Checks a polyline simplification that keeps the ends and, between them, the points farther from
 * the chord than the tolerance, first on small shapes and then on an input that nests very deeply.
 */
#include "cadcam/planar/simplifypolyline2d.h"

#include <gtest/gtest.h>

namespace {

using Points = std::vector<cadcam::krTPoint2d<double>>;

// A distance equal to the tolerance isn't enough to stay. Of two equally far points the first
// splits the line; (6, 2) is then about 0.63 from the rest and goes.
TEST(SimplifyPolyline2d, KeepsWhatStandsOut) {
  const struct {
    const char* name;
    Points points;
    double tolerance;
    Points result;
  } cases[] = {
      {"one point", {{1, 1}}, 1, {}},
      {"two points", {{1, 1}, {1, 1}}, 1, {{1, 1}, {1, 1}}},
      {"straight", {{0, 0}, {1, 1}, {2, 2}, {3, 3}}, 1e-9, {{0, 0}, {3, 3}}},
      {"exactly the tolerance", {{0, 0}, {5, 1}, {10, 0}}, 1, {{0, 0}, {10, 0}}},
      {"just more", {{0, 0}, {5, 1}, {10, 0}}, 0.999, {{0, 0}, {5, 1}, {10, 0}}},
      {"first of equals", {{0, 0}, {4, 2}, {6, 2}, {10, 0}}, 1.5, {{0, 0}, {4, 2}, {10, 0}}},
      {"closed", {{0, 0}, {4, 0}, {4, 4}, {0, 4}, {0, 0}}, 1, {{0, 0}, {4, 0}, {4, 4}, {0, 4}, {0, 0}}},
  };
  for (const auto& c : cases) EXPECT_EQ(SimplifyPolyline2d(c.points, c.tolerance), c.result) << c.name;
}

// Every point splits off by itself: as many nested steps as points.
TEST(SimplifyPolyline2d, SurvivesDeeplyNestedInput) {
  // The zigzag shrinks towards its end, so the farthest point is found next to the start.
  // Recursion this deep could exhaust the call stack.
  Points points;
  for (int i = 0; i < 20000; ++i)
    points.push_back({static_cast<double>(i), i % 2 ? 20000.0 - i : i - 20000.0});
  EXPECT_EQ(SimplifyPolyline2d(points, 0.1).size(), points.size());
}

}  // namespace
