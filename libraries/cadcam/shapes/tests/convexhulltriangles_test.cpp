/*
 * Checks ConvexHullTriangles, which writes a flat list of points, three to a triangle. Small and
 * degenerate sets are judged by the size of that list, and random clouds by the geometry of the
 * hull.
 */
#include "cadcam/shapes/convexhulltriangles.h"

#include <gtest/gtest.h>

#include <limits>
#include <random>

namespace {

using namespace cadcam;
using Point = krTPoint3d<double>;
using Points = std::vector<Point>;

// The list starts with a stray point, so a hull that appended to it instead of replacing it would
// fail the tests for empty results.
Points GetHull(const Points& points, bool isExact = false) {
  Points triangles{Point()};
  ConvexHullTriangles(points, triangles, 0.0, isExact);
  return triangles;
}

TEST(ConvexHullTriangles, AnswersSmallSets) {
  // A tetrahedron has 4 faces of 3 corners, so 12 points. Sets without volume give none.
  EXPECT_EQ(GetHull({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}).size(), 12u);
  EXPECT_TRUE(GetHull({}).empty());
  EXPECT_TRUE(GetHull({{1, 2, 3}}).empty());
  EXPECT_TRUE(GetHull({{1, 2, 3}, {1, 2, 3}, {1, 2, 3}, {1, 2, 3}}).empty());
  EXPECT_TRUE(GetHull({{0, 0, 1}, {1, 0, 1}, {0, 1, 1}, {1, 1, 1}, {0.3, 0.4, 1}}).empty());
  EXPECT_THROW(GetHull({{0, 0, 0}, {1, 0, 0}, {0, std::numeric_limits<double>::infinity(), 0}, {0, 0, 1}}),
               misc::krException);
}

// All points lie on or below the plane of each triangle, and the triangles close up.
TEST(ConvexHullTriangles, EnclosesAllPoints) {
  std::mt19937 random(4);
  std::uniform_real_distribution<double> noise(-1, 1);
  for (int round = 0; round < 60; ++round) {
    Points points;
    for (int i = 0; i < 100; ++i) {
      Point p(noise(random), noise(random), noise(random));
      if (round % 3 == 1) p.Normalize();
      // This grid runs from -3 to 3 and brings many repeated and coplanar points.
      if (round % 3 == 2) p = Point(std::round(p.x * 3), std::round(p.y * 3), std::round(p.z * 3));
      points.push_back(p);
    }
    // Rounds 0, 20 and 40 are exact, which are one cloud of each kind, as they leave 0, 2 and 1
    // when divided by 3.
    const bool isExact = round % 20 == 0;
    const Points hull = GetHull(points, isExact);
    ASSERT_GE(hull.size(), 12u);
    Point sum;
    for (size_t i = 0; i < hull.size(); i += 3) {
      const Point normal = (hull[i + 1] - hull[i]).Cross(hull[i + 2] - hull[i]);
      sum += normal;
      for (const Point& p : points) {
        // The dot product is the distance from the plane times the length of the normal, so the
        // bound is scaled by that length.
        ASSERT_LE(normal.Dot(p - hull[i]), (isExact ? 1e-12 : 1e-5) * normal.Length()) << round;
      }
    }
    // The area normals of a closed surface add up to zero.
    EXPECT_LT(sum.Length(), 1e-9);
    EXPECT_EQ(GetHull(points, isExact), hull);
  }
}

TEST(ConvexHullTriangles, TakesFloats) {
  std::vector<krTPoint3d<float>> triangles;
  // The fifth point lies inside the tetrahedron and must add no triangle.
  ConvexHullTriangles<float>({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0.1F, 0.1F, 0.1F}}, triangles, 0);
  EXPECT_EQ(triangles.size(), 12u);
}

}  // namespace
