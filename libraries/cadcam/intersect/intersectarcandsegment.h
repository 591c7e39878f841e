// The points that an arc and a segment have in common.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"

namespace cadcam {

// None, one or two points. The segment reaches out by 1e-12 of its length at both ends, the arc ends exactly.
KR_EXPORT std::vector<krTPoint2d<double>> IntersectArcAndSegment(const kr2dArc<double>& arc,
                                                                 const kr2dLine<double>& line);

}  // namespace cadcam
