// Moves, turns, scales and mirrors planar contours.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "mathdef/krmatrix.h"

namespace cadcam {

template <class T>
struct kr2dContourTransformationVisitor;

template <>
struct KR_EXPORT kr2dContourTransformationVisitor<double> {
  // A new contour of the same structure. Its third row is not used; arcs raise when the matrix would make
  // ellipses of them. Points raise "Not implemented".
  static kr2dContour<double> Transform(const kr2dContour<double>& contour,
                                       const krMatrix<double, 3, 3>& matrix);
  // All coordinates multiplied by a factor.
  static kr2dContour<double> Scale(const kr2dContour<double>& contour, double factor);
};

}  // namespace cadcam
