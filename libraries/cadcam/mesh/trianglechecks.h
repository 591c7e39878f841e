// What makes a triangle from outside unfit for a mesh, or a mesh from outside unfit to be used.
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

// Raises krIdxRangeException for a corner that refers to none of the points.
inline void RequirePoint(size_t vertex, size_t pointCount) {
  if (vertex >= pointCount) throw misc::krIdxRangeException<size_t>(pointCount - 1, vertex);
}
inline void RequireCorners(const uint32_t (&vertices)[3], size_t pointCount) {
  for (const uint32_t vertex : vertices) RequirePoint(vertex, pointCount);
}

// Whether the square of the normal has no digits left.
template <class T>
bool HasVanished(const krTPoint3d<T>& normal) {
  static const T kSmallest = std::sqrt(std::numeric_limits<T>::min());
  const auto vanishes = [](T value) { return std::abs(value) < kSmallest; };
  return vanishes(normal.x) && vanishes(normal.y) && vanishes(normal.z);
}

}  // namespace cadcam
