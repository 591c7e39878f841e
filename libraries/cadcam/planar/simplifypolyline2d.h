// Thins a sequence of points by the distances from its chords.
#pragma once

#include <vector>

#include "mathdef/krtpoint.h"

namespace cadcam {

// Keeps both end points and, between two kept points, the one farthest from the line through them as long as
// it lies farther than the tolerance. Where the two kept points are equal, distances are measured from them.
// Fewer than two points give none.
KR_EXPORT std::vector<krTPoint2d<double>> SimplifyPolyline2d(const std::vector<krTPoint2d<double>>& points,
                                                             double tolerance);

}  // namespace cadcam
