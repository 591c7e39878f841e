// Planes in space.
#pragma once

#include "mathdef/krtpoint.h"

namespace cadcam {

// The points with normal * x = offset; the normal is a unit vector.
template <class T>
struct krTPlane {
  krTPoint3d<T> normal;
  T offset = 0;
};

// The plane through a point. A normal no longer than 1e-12 (float: 1e-6) raises.
template <class T>
krTPlane<T> BuildPlane(const krTPoint3d<T>& normal, const krTPoint3d<T>& point) {
  if (!(normal.Length() > (std::is_same_v<T, float> ? T(1e-6) : T(1e-12)))) {
    throw misc::krException(0, L"Can't build plane.");
  }
  const krTPoint3d<T> unit = normal.Normalized();
  return {unit, unit.Dot(point)};
}

}  // namespace cadcam
