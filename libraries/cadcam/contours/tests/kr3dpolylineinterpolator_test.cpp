/*
 * Tests the insertion of points on a smooth curve through the corners of a 3D polyline.
 */
#include "cadcam/contours/kr3dpolylineinterpolator.h"

#include <gtest/gtest.h>

namespace {

using namespace cadcam;
using PolyLine3d = kr3dPolyLine<double>;
using Point3d = krTPoint3d<double>;

TEST(kr3dPolylineInterpolator, BulgesOutOfCorners) {
  // Each inserted point is the middle of its side plus an eighth of the difference of the end
  // tangents. With tangents (1, 0) and (0.7071, 0.7071) that gives (0.5 + 0.0366, -0.0884).
  const Point3d expected[] = {
      {0, 0, 0}, {0.5366117, -0.0883883, 0}, {1, 0, 0}, {1.0883883, 0.4633883, 0}, {1, 1, 0}};
  const PolyLine3d result = kr3dPolylineInterpolator(PolyLine3d({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}}), 1);
  ASSERT_EQ(result.GetPoints().size(), std::size(expected));
  for (size_t i = 0; i < std::size(expected); ++i)
    EXPECT_LT(Distance(result.GetPoints()[i], expected[i]), 1e-7) << i;
}

TEST(kr3dPolylineInterpolator, EndsWithoutTangentRaise) {
  PolyLine3d doubled;
  // The repeated first point leaves the start without a direction.
  doubled.GetPoints() = {{0, 0, 0}, {0, 0, 0}, {1, 0, 0}};
  EXPECT_THROW(kr3dPolylineInterpolator(doubled, 3), krcadcamException);
  EXPECT_TRUE(kr3dPolylineInterpolator(PolyLine3d(), 3).GetPoints().empty());
}

}  // namespace
