// All points that two planar curves have in common.
//
// The curves are lines, arcs and contours of them, nested to any depth. Points and polylines raise "Not
// implemented", also among the elements of a contour, and an empty contour raises 2190. Where curves share a
// stretch, its ends are found and the joints of contours in it, some of them twice; where arcs lie on one
// circle, only such joints.
#pragma once

#include <functional>
#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::krIntersection {

// The parameters run from 0 at the start of the curve to 1 at its end, in proportion to the length.
struct IntersectionRecord {
  double first = 0;   // on the first curve
  double second = 0;  // on the second
  krTPoint2d<double> point;
};

// They come in the order of the elements of the first contour, and for each element in that of the second.
// A touching line may meet an arc twice in the same point, and a closed contour has its start at 0 and 1.
KR_EXPORT std::vector<IntersectionRecord> Intersect(const kr2dGeometry<double>& first,
                                                    const kr2dGeometry<double>& second);
KR_EXPORT bool HasIntersection(const kr2dGeometry<double>& first, const kr2dGeometry<double>& second);
// The same, but contours whose boxes are apart need not be valid; an empty one meets nothing.
KR_EXPORT bool ContoursIntersect(const kr2dContour<double>& first, const kr2dContour<double>& second);

// The others append what they find and tell whether there was something.
KR_EXPORT bool HasIntersections(const kr2dGeometry<double>& first, const kr2dGeometry<double>& second,
                                std::vector<IntersectionRecord>& records);
KR_EXPORT bool GetIntersectionParameters(const kr2dGeometry<double>& first,
                                         const kr2dGeometry<double>& second, std::vector<double>& onFirst);
KR_EXPORT bool GetIntersectionParameters(const kr2dGeometry<double>& first,
                                         const kr2dGeometry<double>& second, std::vector<double>& onFirst,
                                         std::vector<double>& onSecond);

// Intersects a curve with each segment of the polyline in turn; the first parameters are those on the curve.
// Calls visit with the number of the segment's first point.
KR_EXPORT void IntersectWithSegments(
    const kr2dGeometry<double>& curve, const kr2dPolyLine<double>& polyline,
    const std::function<void(size_t, const std::vector<IntersectionRecord>&)>& visit);

}  // namespace cadcam::krIntersection
