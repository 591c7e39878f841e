/*
 * Derives the two missing axes of a frame from its unit axes: y is perpendicular to both, and x
 * completes the right-handed set.
 */
#include "mathdef/krframe3d.h"

namespace cadcam {
namespace {

using Point = krTPoint3d<double>;

Point GetYAxis(const Point& z, const Point& reference) {
  if (reference == Point(1, 0, 0)) {
    // The cross product would vanish here; both substitutes make world -y the local x direction.
    if (SquaredDistance(z, reference) <= 1e-24) return -Point(0, 0, 1);
    if (SquaredDistance(z, -reference) <= 1e-24) return {0, 0, 1};
  }
  return z.Cross(reference).Normalized();
}

}  // namespace

krMatrix<double, 4, 4> krFrame3d::GetMatrix() const {
  const Point y = GetYAxis(mainAxis_, referenceAxis_);
  krMatrix<double, 4, 4> matrix;
  matrix.SetColumn(0, y.Cross(mainAxis_).Normalized());
  matrix.SetColumn(1, y);
  matrix.SetColumn(2, mainAxis_);
  matrix.SetColumn(3, origin_);
  return matrix;
}

}  // namespace cadcam
