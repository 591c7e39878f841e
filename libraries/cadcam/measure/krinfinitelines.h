// Where infinite lines meet each other and triangles.
#pragma once

#include "cadcam/geometry/kr2dline.h"

namespace cadcam::krIntersection {

// Where the infinite lines through two segments meet, as a parameter along each: 0 at its start, 1 at its
// end. Lines on one another give 0 for both, also where their starts lie apart. A segment of no length is a
// point, which meets a line that passes exactly through it. The outputs are untouched when the answer is
// false.
KR_EXPORT bool GetLinesIntersectionParameters(const kr2dLine<double>& first, const kr2dLine<double>& second,
                                              double& t1, double& t2);
KR_EXPORT bool GetLinesIntersectionPoint(const kr2dLine<double>& first, const kr2dLine<double>& second,
                                         krTPoint2d<double>& point);

// Whether an infinite line in space passes through a triangle. Corners and sides belong to it; a line in the
// triangle's plane misses it.
KR_EXPORT bool LineIntersectsTriangle(const krTPoint3d<double>& origin, const krTPoint3d<double>& direction,
                                      const krTPoint3d<double>& p0, const krTPoint3d<double>& p1,
                                      const krTPoint3d<double>& p2);

}  // namespace cadcam::krIntersection
