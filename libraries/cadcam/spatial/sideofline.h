// On which side of a line a point lies, without rounding errors.
#pragma once

#include "cadcam/geometry/kr2dpoint.h"

namespace cadcam {

// 1 when p lies to the left of the line from a to b, -1 to the right, 0 exactly on it. The coordinates are
// finite, and their products too.
int GetSideOfLine(const krTPoint2d<double>& a, const krTPoint2d<double>& b, const krTPoint2d<double>& p);

}  // namespace cadcam
