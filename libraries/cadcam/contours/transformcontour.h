// Moves, turns, scales and mirrors planar contours.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "mathdef/krmatrix.h"

namespace cadcam {

// A new contour of the same structure. The third row of the matrix is not used; arcs raise when it would make
// ellipses of them. Points raise "Not implemented".
KR_EXPORT kr2dContour<double> TransformContour(const kr2dContour<double>& contour,
                                               const krMatrix<double, 3, 3>& matrix);
// All coordinates multiplied by a factor.
KR_EXPORT kr2dContour<double> ScaleContour(const kr2dContour<double>& contour, double factor);

}  // namespace cadcam
