/*
 * Tests the direction in which a contour starts and ends, and the frame of a point with and
 * without a side angle.
 */
#include "engine/cuts/tpcuts.h"

#include <gtest/gtest.h>

namespace {

using Vector = CIntersectionPoint::Vector;

CContour Path(const std::vector<CIntersectionPoint::Point>& positions) {
  CContour contour;
  for (const auto& position : positions) contour.AddTail({position, {0, 0, 1}});
  return contour;
}

}  // namespace

TEST(CContour, DirectionOfMotionPassesOverPointsThatStandStill) {
  // Both ends stand still at first, so the directions come from the moves (0,0,0) to (2,0,0) and
  // (2,0,0) to (2,3,0).
  const CContour path = Path({{0, 0, 0}, {0, 0, 0}, {2, 0, 0}, {2, 3, 0}, {2, 3, 0}});
  EXPECT_EQ(path.GetMoveDirUnit(true), Vector(1, 0, 0));
  EXPECT_EQ(path.GetMoveDirUnit(false), Vector(0, 1, 0));
  // Without any motion there is no direction to give, and the result is a default vector.
  for (const CContour& still : {Path({}), Path({{1, 2, 3}}), Path({{1, 2, 3}, {1, 2, 3}})})
    EXPECT_EQ(still.GetMoveDirUnit(true), Vector());
}

TEST(CIntersectionPoint, FrameFollowsTheSideOfTheTool) {
  CIntersectionPoint point({1, 2, 3}, {0, 0, 1});
  EXPECT_EQ(GetPointFrame(point).GetReferenceAxis(), CIntersectionPoint::Point(1, 0, 0));
  // Turns the side from x, where it is without an angle, to y.
  point.sideAngle = cadcam::kr6axMove::ComputeSideAngle({0, 0, 1}, {0, 1, 0});
  const cadcam::krFrame3d frame = GetPointFrame(point);
  EXPECT_NEAR(frame.GetReferenceAxis().y, 1, 1e-12);
  EXPECT_EQ(frame.GetOrigin(), point.position);
}
