// Yes-or-no questions about planar curves.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dline.h"

namespace cadcam::krGeometryUtils {

KR_EXPORT bool IsArc(const kr2dGeometry<double>& geometry);
KR_EXPORT bool IsLine(const kr2dGeometry<double>& geometry);
KR_EXPORT bool IsContour(const kr2dGeometry<double>& geometry);
// The curve itself when it is an arc, null for a line. Others raise "Not implemented".
KR_EXPORT const kr2dArc<double>* FindArc(const kr2dGeometry<double>& geometry);
// Whether an element of the contour is an arc; contours among the elements are not searched.
KR_EXPORT bool ContainsArc(const kr2dContour<double>& contour);

// Whether the curve is valid with the tolerance and ends within it from where it starts.
KR_EXPORT bool IsClosed(const kr2dGeometry<double>& geometry, double tolerance);

// Whether the curve reaches no farther than its end points along both axes, as every line does. What counts
// crossings of axis-parallel rays asks it of its input.
KR_EXPORT bool IsExtremumPointsInEndpoints(const kr2dGeometry<double>& geometry);
KR_EXPORT bool AreExtremumPointsInEndpoints(const std::vector<kr2dContour<double>::Element>& geometries);

}  // namespace cadcam::krGeometryUtils

namespace cadcam {

// Whether both are exactly the same segment, in either direction.
KR_EXPORT bool AreLinesCoincident(const kr2dLine<double>& a, const kr2dLine<double>& b);

// Whether both are the same line, arc or contour, but for rounding, with the same direction of travel.
// Contours also have the same elements in the same order. Points and polylines are nobody's twins.
KR_EXPORT bool AreTwins(const kr2dGeometry<double>& a, const kr2dGeometry<double>& b);

}  // namespace cadcam
