// Planes in space.
#pragma once

#include <optional>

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

// The t for which start + t * way lies in the plane: 0 to 1 on the segment, others on the line beyond it. A
// line along the plane has none.
template <class T>
std::optional<T> IntersectSegmentWithPlane(const krTPlane<T>& plane, const krTPoint3d<T>& start,
                                           const krTPoint3d<T>& way) {
  const T speed = plane.normal.Dot(way);
  if (std::abs(speed) < T(1e-12)) return std::nullopt;
  return (plane.offset - plane.normal.Dot(start)) / speed;
}

}  // namespace cadcam

namespace intersect {

// The point that three planes have in common. Planes without one, or nearly so, raise.
inline cadcam::krTPoint3d<double> IntersectThreePlanes(const cadcam::krTPlane<double>& a,
                                                       const cadcam::krTPlane<double>& b,
                                                       const cadcam::krTPlane<double>& c) {
  const cadcam::krTPoint3d<double> bc = b.normal.Cross(c.normal);
  const double volume = a.normal.Dot(bc);
  if (!(std::abs(volume) > 1e-12)) {
    throw misc::krException(0, L"intersect::krPlaneIntersector<double>::IntersectThreePlanes: failed");
  }
  return (a.offset * bc + b.offset * c.normal.Cross(a.normal) + c.offset * a.normal.Cross(b.normal)) / volume;
}

}  // namespace intersect
