/*
 * Tests IsInside and CrossLine on a faceted ring whose round shape has a formula. One test
 * compares a grid of points with that formula for four variants of the ring, the other checks
 * where lines through the centre cross the surface and in which direction.
 */
#include "cadcam/spatial/crossline.h"

#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/mesh/tests/testmeshes.h"

namespace {

using namespace cadcam;
using Point = krTPoint3d<double>;

std::vector<krTriangleCorners> MakeRing(uint32_t facets, const Point& middle) {
  const krTMesh<double> mesh = test::MakeTorus(facets, facets);
  std::vector<krTriangleCorners> triangles;
  for (const auto& triangle : mesh.GetTriangles()) {
    const auto corner = [&](int i) { return mesh.GetPoints()[triangle.vertices[i]] + middle; };
    triangles.push_back({corner(0), corner(1), corner(2)});
  }
  return triangles;
}

// Lines through these points meet corners and edges, and run along triangles.
TEST(CrossLine, TellsWhatLiesInside) {
  const std::vector<krTriangleCorners> ring = MakeRing(64, {}), other = MakeRing(64, {4, 0, 0});
  std::vector<krTriangleCorners> turned = ring, both = ring, open = ring;
  for (auto& triangle : turned) std::swap(triangle.p0, triangle.p1);
  // The rings are 4 apart and overlap, so some points lie in both and must still count as inside.
  both.insert(both.end(), other.begin(), other.end());
  std::erase_if(open, [](const auto& triangle) { return triangle.p0.z > 1; });

  // How far a point lies outside of the first ring.
  const auto getDistance = [](const Point& p) { return std::hypot(std::hypot(p.x, p.y) - 10, p.z) - 3; };
  int inside = 0;
  for (Point p(-18, 0, 0); p.x <= 18; p.x += 0.5) {
    for (p.y = -14; p.y <= 14; p.y += 0.5) {
      for (p.z = -4; p.z <= 4; p.z += 0.5) {
        const double distance = getDistance(p), otherDistance = getDistance(p - Point(4, 0, 0));
        // The facets only approximate the round ring, so close to a surface the formula can't tell
        // the side.
        if (std::abs(distance) < 0.1 || std::abs(otherDistance) < 0.1) continue;
        SCOPED_TRACE(testing::Message() << p.x << " " << p.y << " " << p.z);
        static const krTriangleTree trees[] = {krTriangleTree(ring), krTriangleTree(turned),
                                               krTriangleTree(both), krTriangleTree(open)};
        ASSERT_EQ(IsInside(trees[0], p), distance < 0);
        ASSERT_EQ(IsInside(trees[1], p), distance < 0);
        ASSERT_EQ(IsInside(trees[2], p), distance < 0 || otherDistance < 0);
        // Within 2 of the tube's centre line the round surface reaches above z = 2.2, where the
        // open ring has lost its triangles.
        const bool isBelowGap = std::abs(std::hypot(p.x, p.y) - 10) < 2;
        // Asks only that the open ring claims no point outside or below the gap; elsewhere either
        // answer passes.
        ASSERT_FALSE(IsInside(trees[3], p) && (distance > 0 || isBelowGap));
        inside += distance < 0;
      }
    }
  }
  // Makes sure that the grid isn't skipped or missed. The ring's volume is about 1776, which at
  // eight points per unit gives some 14,200, less those near a surface.
  EXPECT_GT(inside, 10'000);
}

TEST(CrossLine, TellsWhereClosedSurfacesAreLeft) {
  const krTriangleTree ring(MakeRing(64, {}));
  std::mt19937 random(1);
  std::uniform_real_distribution<double> angle(0, 6);
  for (int i = 0; i < 1000; ++i) {
    const double a = angle(random);
    // From the middle of the hole through its rim.
    const auto crossings = CrossLine(ring, {0, 0, 0}, {std::cos(a), std::sin(a), 0});
    ASSERT_EQ(crossings.size(), 4u);
    // The tube's centre line has radius 10 and the tube radius 3, hence 7 and 13 on both sides.
    // Crossings behind the starting point count as negative.
    const double expected[] = {-13, -7, 7, 13};
    for (int k = 0; k < 4; ++k) {
      EXPECT_NEAR(crossings[k].distance, expected[k], 0.05);
      // In order along the line the surface is entered, left, entered and left: -1, 1, -1, 1.
      EXPECT_EQ(crossings[k].side, k % 2 ? 1 : -1);
    }
  }
}

}  // namespace
