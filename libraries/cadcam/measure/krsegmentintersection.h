// Whether and where two segments of the plane meet. Touching counts, also of ends.
#pragma once

#include "cadcam/geometry/kr2dline.h"

namespace cadcam::krIntersection {

// The segment from p0 to p1 against the one from q0 to q1. One no longer than 1e-12 counts as a point, which
// meets whatever lies as near.
KR_EXPORT bool SegmentsIntersect(const krTPoint2d<double>& p0, const krTPoint2d<double>& p1,
                                 const krTPoint2d<double>& q0, const krTPoint2d<double>& q1);
inline bool LinesIntersect(const kr2dLine<double>& first, const kr2dLine<double>& second) {
  return SegmentsIntersect(first.GetStartPoint(), first.GetEndPoint(), second.GetStartPoint(),
                           second.GetEndPoint());
}

// Where the segment from q0 to q1 meets the one from p0 to p1, from 0 at p0 to 1 at p1; for parallel ones the
// middle of the stretch that they share. The segments must meet.
KR_EXPORT double GetSegmentParameter(const krTPoint2d<double>& p0, const krTPoint2d<double>& p1,
                                     const krTPoint2d<double>& q0, const krTPoint2d<double>& q1);

}  // namespace cadcam::krIntersection
