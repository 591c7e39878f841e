/*
 * Tests the placing of a given number of points at equal distances along a 3D polyline, measured
 * along its sides.
 */
#include "cadcam/contours/resamplepolyline.h"

#include <gtest/gtest.h>

namespace {

using namespace cadcam;
using PolyLine3d = kr3dPolyLine<double>;
using Points3d = std::vector<krTPoint3d<double>>;

TEST(ResamplePolyLine, SpacesPointsEvenlyAlongTheWay) {
  PolyLine3d corner;  // 3 long, then 5, with a repeated point
  // The way is 8 long, so five points are 2 apart. The third, at 4, lies 1 beyond the corner.
  corner.GetPoints() = {{0, 0, 0}, {3, 0, 0}, {3, 0, 0}, {3, 0, 5}};
  const struct {
    size_t count;
    Points3d points;
  } cases[] = {{0, {}},
               {1, {{0, 0, 0}}},
               {2, {{0, 0, 0}, {3, 0, 5}}},
               {5, {{0, 0, 0}, {2, 0, 0}, {3, 0, 1}, {3, 0, 3}, {3, 0, 5}}}};
  for (const auto& c : cases) {
    const Points3d result = ResamplePolyLine(corner, c.count).GetPoints();
    ASSERT_EQ(result.size(), c.points.size());
    for (size_t i = 0; i < result.size(); ++i) EXPECT_LE(Distance(result[i], c.points[i]), 1e-14) << i;
  }
  // A single point is repeated up to the count, but no points give none.
  EXPECT_EQ(ResamplePolyLine(PolyLine3d({{1, 2, 3}}), 4).GetPoints(), Points3d(4, {1, 2, 3}));
  EXPECT_TRUE(ResamplePolyLine(PolyLine3d(), 4).GetPoints().empty());
}

}  // namespace
