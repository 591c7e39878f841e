// Finds the curves next to many points at once.
#pragma once

#include <vector>

#include "cadcam/intersect/krmonotonecurve.h"

namespace cadcam {

// For each point the nearest curve to its left, at its own height; kNoIndex where there is none. Of curves
// that end or start at that height those count that come from below. The curves have nothing but ends in
// common.
std::vector<size_t> FindCurvesOnLeft(const std::vector<krMonotoneCurve>& curves,
                                     const std::vector<krTPoint2d<double>>& points);

}  // namespace cadcam
