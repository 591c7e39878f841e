// The size of the coordinates that a planar curve reaches; tolerances are made relative to it.
#pragma once

#include "cadcam/geometry/kr2dgeometry.h"

namespace cadcam {

// Without its sign.
template <class T>
T GetLargestCoordinate(const krTPoint2d<T>& p) {
  return std::max(std::abs(p.x), std::abs(p.y));
}
template <class T>
T GetLargestCoordinate(const kr2dBoundingBox<T>& box) {
  return std::max(GetLargestCoordinate(box.min), GetLargestCoordinate(box.max));
}

template <class T>
struct krScaleCalculator {
  // The largest absolute coordinate. For an arc it is that of the whole circle's center plus the radius; an
  // empty polyline or contour gives 0.
  KR_EXPORT static T GetScale(const kr2dGeometry<T>& geometry);
};

}  // namespace cadcam
