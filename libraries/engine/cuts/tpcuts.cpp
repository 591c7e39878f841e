/*
 * Derives directions from stored points: a frame at one point, and the direction of motion at
 * either end of a contour.
 */
#include "engine/cuts/tpcuts.h"

cadcam::krFrame3d GetPointFrame(const CIntersectionPoint& point) {
  using Point = CIntersectionPoint::Point;
  const Point side = point.HasSideAngle()
                         ? Point(cadcam::kr6axMove::ComputeSideVector(point.toolAxis, point.sideAngle))
                         : Point(1, 0, 0);
  return {point.position, Point(point.toolAxis), side};
}

CIntersectionPoint::Vector CContour::GetMoveDirUnit(bool atStart) const {
  using Vector = CIntersectionPoint::Vector;
  // Coinciding neighbours are stepped over; with 4 points and atStart false, to runs 3, 2, 1.
  for (size_t i = 1; i < points.size(); ++i) {
    const size_t to = atStart ? i : points.size() - i;
    const Vector direction = Vector(points[to].position - points[to - 1].position).Normalized();
    if (direction != Vector()) return direction;
  }
  return {};
}
