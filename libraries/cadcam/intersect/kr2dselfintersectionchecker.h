// Whether planar curves cross or touch themselves or each other.
//
// Pieces that follow each other may share their joint, but nothing else; all others must not even touch.
// Pieces of no length, or longer than others by a factor above 1e12, raise, and so do elements of contours
// that are neither lines nor arcs.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::kr2dSelfIntersectionChecker {

// False for a polyline of fewer than three points, whatever their distance.
KR_EXPORT bool HasSelfIntersections(const kr2dPolyLine<double>& polyline);
KR_EXPORT bool HasSelfIntersections(const kr2dContour<double>& contour);
KR_EXPORT bool HasSelfIntersections(const std::vector<kr2dPolyLine<double>>& polylines);
KR_EXPORT bool HasSelfIntersections(const std::vector<kr2dContour<double>>& contours);
// The same, but a polyline that only runs out and back along one segment decides before the lengths are
// looked at.
KR_EXPORT bool HasSelfIntersectionsOrFoldBacks(const std::vector<kr2dPolyLine<double>>& polylines);

}  // namespace cadcam::kr2dSelfIntersectionChecker
