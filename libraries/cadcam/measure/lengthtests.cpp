/*
 * Compares lengths with a tolerance; contours and polylines are summed piece by piece, which may
 * stop early because further pieces cannot shorten the sum.
 */
#include "cadcam/measure/lengthtests.h"

namespace cadcam::kr2dGeometryUtils {

bool IsLengthWithin(const kr2dGeometry<double>& geometry, double tolerance) {
  return geometry.GetLength() <= tolerance;
}

bool IsLengthWithin(const kr2dContour<double>& contour, double tolerance) {
  double length = 0;
  for (const auto& element : contour.GetElements()) {
    length += element->GetLength();
    if (length > tolerance) return false;
  }
  return true;
}

bool IsLengthWithin(const kr2dPolyLine<double>& polyline, double tolerance) {
  const auto& points = polyline.GetPoints();
  double length = 0;
  // Starting at 1 leaves polylines of no or one point at length 0.
  for (size_t i = 1; i < points.size(); ++i) {
    length += Distance(points[i - 1], points[i]);
    if (length > tolerance) return false;
  }
  return true;
}

}  // namespace cadcam::kr2dGeometryUtils
