// What makes a triangle from outside unfit for a mesh.
#pragma once

#include "cadcam/spatial/requiremeasurable.h"
#include "mathdef/krboundingbox.h"

namespace cadcam {

// Raises 3514 for a point that isn't finite or lies beyond the range of boxes: it would break the order in
// which points are welded.
template <class T>
void RequireInRange(const krTPoint3d<T>& p) {
  RequireWithin(p, kEmptyBoxLimit<T>);
}

// Whether the square of the normal has no digits left.
template <class T>
bool HasVanished(const krTPoint3d<T>& normal) {
  static const T kSmallest = std::sqrt(std::numeric_limits<T>::min());
  const auto vanishes = [](T value) { return std::abs(value) < kSmallest; };
  return vanishes(normal.x) && vanishes(normal.y) && vanishes(normal.z);
}

}  // namespace cadcam
