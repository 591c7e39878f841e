/*
 * Checks nearest segments and distances of polylines in the plane and in space, including one
 * without segments, which has distance 1e308 but no closest segment.
 */
#include "cadcam/measure/krdistcalcpolyline.h"

#include <gtest/gtest.h>

namespace {

using namespace cadcam;

TEST(krDistCalcPolyLine, FindsTheFirstNearestSegment) {
  const kr3dPolyLine<double> corner({{0, 0, 0}, {4, 0, 0}, {4, 4, 0}});
  const kr3dDistCalcPolyLine calculator(corner);
  // Both segments are 1 away, at (3, 0, 0) and (4, 1, 0); the first one wins.
  const auto diagonal = calculator.FindClosest({3, 1, 0});
  EXPECT_EQ(diagonal.segment, 0);
  EXPECT_EQ(diagonal.closest, krTPoint3d<double>(3, 0, 0));
  EXPECT_EQ(diagonal.t, 0.75);
  const auto beyond = calculator.FindClosest({4, 7, 4});
  EXPECT_EQ(beyond.distance, 5);
  EXPECT_EQ(beyond.segment, 1);
  EXPECT_EQ(calculator.GetDistance({2, 1, -1}, {2, 1, 9}), 1);

  const kr2dPolyLine<double> flat({{0, 0}, {4, 0}});
  EXPECT_EQ(kr2dDistCalcPolyLine(flat).GetDistance({2, -1}, {2, 1}), 0);
  const kr2dPolyLine<double> point({{0, 0}});
  EXPECT_EQ(kr2dDistCalcPolyLine(point).GetPointDistance({2, -1}), 1e308);
  EXPECT_THROW(kr2dDistCalcPolyLine(point).FindClosest({2, -1}), misc::krException);
}

}  // namespace
