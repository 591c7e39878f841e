/*
 * Filters triangles and appends those that pass to two lists, one of points and one of triangles.
 * AddTriangle leaves the decision to IsValidTriangle, and a dropped triangle changes neither list.
 */
#include "cadcam/mesh/krtrianglecollector.h"

#include "cadcam/mesh/trianglechecks.h"
#include "platform/os/largepages.h"

namespace cadcam {

namespace {

template <class T>
bool AreCoincident(const krTPoint3d<T>& a, const krTPoint3d<T>& b, double precision) {
  const auto isNear = [=](double u, double v) { return std::abs(u - v) <= precision; };
  return isNear(a.x, b.x) && isNear(a.y, b.y) && isNear(a.z, b.z);
}

}  // namespace

template <class T>
void krTriangleCollector<T>::Reserve(size_t triangles) {
  os::ReserveLarge(*triangles_, triangles);
  os::ReserveLarge(*points_, 3 * triangles);
}

template <class T>
bool krTriangleCollector<T>::IsValidTriangle(const Point& p1, const Point& p2, const Point& p3) const {
  if (AreCoincident(p1, p2, precision_) || AreCoincident(p2, p3, precision_) ||
      AreCoincident(p3, p1, precision_)) {
    return false;
  }
  // Follows the test for coincident corners, so a triangle dropped there raises nothing, whatever
  // its third corner is.
  for (const Point& p : {p1, p2, p3}) RequireInRange(p);
  return !HasVanished(GetFaceNormal(p1, p2, p3));
}

template <class T>
void krTriangleCollector<T>::AddTriangle(const Point& p1, const Point& p2, const Point& p3,
                                         const Point& normal) {
  if (!IsValidTriangle(p1, p2, p3)) return;
  const auto first = static_cast<uint32_t>(points_->size());
  Reserve(triangles_->size() + 1);
  points_->insert(points_->end(), {p1, p2, p3});
  triangles_->push_back({first, first + 1, first + 2, normal});
}

template class krTriangleCollector<double>;
template class krTriangleCollector<float>;

}  // namespace cadcam
