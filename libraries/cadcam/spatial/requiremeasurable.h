// Refuses points from outside that would send a search astray.
#pragma once

#include <cmath>
#include <limits>

#include "mathdef/krtpoint.h"
#include "misc/krexception.h"

namespace cadcam {

// Raises 3514 for a point with a coordinate that isn't finite or lies beyond the limit.
template <class T>
void RequireWithin(const krTPoint3d<T>& p, T limit) {
  const auto isInRange = [&](T value) { return std::abs(value) <= limit; };
  if (isInRange(p.x) && isInRange(p.y) && isInRange(p.z)) return;
  throw misc::krException(3514, L"Operation failed because meshes have infinity points");
}

// Farther out not even the squares of distances are finite, and nothing tells which of two is longer.
template <class T>
void RequireMeasurable(const krTPoint3d<T>& p) {
  static const T kFarthest = std::sqrt(std::numeric_limits<T>::max()) / 4;
  RequireWithin(p, kFarthest);
}
// For the length of a line: it isn't measurable if one of its points isn't.
inline void RequireMeasurable(double length) {
  RequireMeasurable(krTPoint3d<double>(length, 0, 0));
}

}  // namespace cadcam
