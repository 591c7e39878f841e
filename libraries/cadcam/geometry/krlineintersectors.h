// Exact intersections of lines with boxes and with each other.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dgeometry.h"
#include "cadcam/geometry/kr3dline.h"

namespace cadcam {

// The points where a line enters and leaves a solid box, in its direction: none, one or two. As a segment the
// line ends at its end points, also inside the box; otherwise it is infinite, and one of no length raises
// 2189. An empty box raises.
KR_EXPORT std::vector<krTPoint3d<double>> IntersectLineWithBox(const kr3dLine<double>& line,
                                                               const kr3dBoundingBox<double>& box,
                                                               bool isSegment);

// Whether the segments between the end points of two curves meet in one point, which is then returned.
// Where they overlap along a stretch, the answer is false and the points are the ends of the first.
KR_EXPORT bool IntersectLines2d(const kr2dGeometry<double>& first, const kr2dGeometry<double>& second,
                                std::vector<krTPoint2d<double>>& points);

}  // namespace cadcam
