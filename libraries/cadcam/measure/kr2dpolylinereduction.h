// Planar polylines with fewer points.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::kr2dPolyLineUtils {

// Leaves out points closer than the minimum distance to the one kept before them. The first and the last
// point stay; only those at the end may lie closer together.
KR_EXPORT kr2dPolyLine<double> RemoveShortSegments(const kr2dPolyLine<double>& polyline,
                                                   double minimumDistance);
// The same for each polyline, in place. One whose ends lie within the minimum distance counts as closed and
// is closed exactly; it is dropped when fewer than two points remain, and so are empty ones.
KR_EXPORT void RemoveShortSegments(std::vector<kr2dPolyLine<double>>& polylines, double minimumDistance);

// Leaves out points closer than the tolerance to the segment between the kept ones around them. Closed
// polylines stay closed, but may start at another of their points; one that collapses becomes a segment.
KR_EXPORT kr2dPolyLine<double> Simplify(const kr2dPolyLine<double>& polyline, double tolerance);

KR_EXPORT double DistanceToSegment(const krTPoint2d<double>& point, const krTPoint2d<double>& start,
                                   const krTPoint2d<double>& end);

}  // namespace cadcam::kr2dPolyLineUtils
