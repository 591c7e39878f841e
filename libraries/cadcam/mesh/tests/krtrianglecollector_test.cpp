/*
 * Checks which triangles krTriangleCollector accepts and what it stores for them. Triangles
 * without an area are dropped silently, coordinates that are not finite raise an error, and
 * accepted triangles get three new points each.
 */
#include "cadcam/mesh/krtrianglecollector.h"

#include <gtest/gtest.h>

#include <limits>

namespace {

using Collector = cadcam::krTriangleCollector<double>;
using Point = cadcam::krTPoint3d<double>;
constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr double kNan = std::numeric_limits<double>::quiet_NaN();

TEST(krTriangleCollector, DropsTrianglesWithoutAnArea) {
  const Point o(0, 0, 0), y(0, 1, 0);
  // The precision applies to corners, with the limit included: 1e-12 apart counts as equal, 2e-12
  // doesn't. It doesn't apply to the area, so sides of 1e-11 still make a valid triangle.
  const struct {
    const char* name;
    Point p1, p2, p3;
    bool valid;
  } cases[] = {
      {"corners agree within the precision", o, {1e-12, 0, 0}, y, false},
      {"corners differ by more", o, {2e-12, 0, 0}, y, true},
      {"corners agree in two coordinates only", o, {0, 0, 1}, y, true},
      {"all on one line", o, {1, 1, 1}, {2, 2, 2}, false},
      {"very small", o, {1e-11, 0, 0}, {0, 1e-11, 0}, true},
      {"two equal corners and an infinite one", o, o, {kInfinity, 0, 0}, false},
      {"at the limit", o, {1e308, 0, 0}, y, true},
  };
  for (const auto& [name, p1, p2, p3, valid] : cases) {
    EXPECT_EQ(Collector(1e-12).IsValidTriangle(p1, p2, p3), valid) << name;
  }
}

TEST(krTriangleCollector, CoordinatesThatAreNotFiniteRaise) {
  for (const double bad : {kInfinity, -kInfinity, kNan}) {
    Collector collector(1e-12);
    try {
      collector.AddTriangle({0, 0, 0}, {1, 0, 0}, {0, bad, 0});
      ADD_FAILURE() << bad;
    } catch (const misc::krException& e) {
      EXPECT_EQ(e.GetErrorCode(), 3514u);
    }
    // The error must come before anything is stored, so no corner of the refused triangle remains.
    EXPECT_TRUE(collector.GetPoints()->empty());
  }
}

TEST(krTriangleCollector, GivesEachTriangleItsOwnPoints) {
  Collector collector(1e-12);
  collector.AddTriangle({0, 0, 0}, {2, 0, 0}, {0, 2, 0});
  collector.AddTriangle({0, 0, 0}, {1, 0, 0}, {2, 0, 0});
  collector.AddTriangle({0, 0, 0}, {2, 0, 0}, {0, 2, 0}, {7, 8, 9});
  // The second triangle lies on one line and leaves no points, so the indices continue with 3. The
  // first normal is the unscaled cross product (2, 0, 0) x (0, 2, 0) = (0, 0, 4); the last one is
  // the normal passed in.
  const std::vector<cadcam::krTTriangle<double>> expected{{0, 1, 2, {0, 0, 4}}, {3, 4, 5, {7, 8, 9}}};
  EXPECT_EQ(*collector.GetTriangles(), expected);
  EXPECT_EQ(collector.GetPoints()->size(), 6u);
}

}  // namespace
