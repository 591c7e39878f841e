// Length tests of planar curves; they stop at the first element that decides.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::kr2dGeometryUtils {

// Whether the curve is no longer than the tolerance. An empty contour or polyline is.
KR_EXPORT bool IsLengthWithin(const kr2dGeometry<double>& geometry, double tolerance);
KR_EXPORT bool IsLengthWithin(const kr2dContour<double>& contour, double tolerance);
KR_EXPORT bool IsLengthWithin(const kr2dPolyLine<double>& polyline, double tolerance);

template <class Geometry>
bool IsZeroLength(const Geometry& geometry) {
  return IsLengthWithin(geometry, 1e-12);
}
// By more than 1e-12.
inline bool IsLongerThan(const kr2dContour<double>& contour, double length) {
  return !IsLengthWithin(contour, length + 1e-12);
}

}  // namespace cadcam::kr2dGeometryUtils
