// What makes a triangle from outside unfit for a mesh.
#pragma once

#include <cmath>
#include <limits>

#include "mathdef/krboundingbox.h"
#include "misc/krexception.h"

namespace cadcam {

// Raises 3514 for a point with a coordinate that isn't finite or lies beyond the limit.
template <class T>
void RequireWithin(const krTPoint3d<T>& p, T limit) {
  const auto isInRange = [&](T value) { return std::abs(value) <= limit; };
  if (isInRange(p.x) && isInRange(p.y) && isInRange(p.z)) return;
  throw misc::krException(3514, L"Operation failed because meshes have infinity points");
}

// Beyond the range of boxes a point would break the order in which points are welded.
template <class T>
void RequireInRange(const krTPoint3d<T>& p) {
  RequireWithin(p, kEmptyBoxLimit<T>);
}

// Farther out not even the squares of distances are finite, and nothing tells which of two is longer.
template <class T>
void RequireMeasurable(const krTPoint3d<T>& p) {
  static const T kFarthest = std::sqrt(std::numeric_limits<T>::max()) / 4;
  RequireWithin(p, kFarthest);
}

// Whether the square of the normal has no digits left.
template <class T>
bool HasVanished(const krTPoint3d<T>& normal) {
  static const T kSmallest = std::sqrt(std::numeric_limits<T>::min());
  const auto vanishes = [](T value) { return std::abs(value) < kSmallest; };
  return vanishes(normal.x) && vanishes(normal.y) && vanishes(normal.z);
}

}  // namespace cadcam
