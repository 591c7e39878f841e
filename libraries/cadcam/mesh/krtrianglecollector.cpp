#include "cadcam/mesh/krtrianglecollector.h"

#include <cmath>
#include <limits>

namespace cadcam {

namespace {

template <class T>
bool AreCoincident(const krTPoint3d<T>& a, const krTPoint3d<T>& b, double precision) {
  const auto isNear = [=](double u, double v) { return std::abs(u - v) <= precision; };
  return isNear(a.x, b.x) && isNear(a.y, b.y) && isNear(a.z, b.z);
}

// Not a number fails as infinity does: it would break the order in which corners are welded.
template <class T>
bool IsBounded(const krTPoint3d<T>& p) {
  const auto isBounded = [](T value) { return std::abs(value) <= kEmptyBoxLimit<T>; };
  return isBounded(p.x) && isBounded(p.y) && isBounded(p.z);
}

}  // namespace

template <class T>
void krTriangleCollector<T>::Reserve(size_t triangles) {
  triangles_->reserve(triangles);
  points_->reserve(3 * triangles);
}

template <class T>
bool krTriangleCollector<T>::IsValidTriangle(const Point& p1, const Point& p2, const Point& p3) const {
  if (AreCoincident(p1, p2, precision_) || AreCoincident(p2, p3, precision_) ||
      AreCoincident(p3, p1, precision_)) {
    return false;
  }
  if (!IsBounded(p1) || !IsBounded(p2) || !IsBounded(p3)) {
    throw misc::krException(3514, L"Operation failed because meshes have infinity points");
  }
  static const T smallest = std::sqrt(std::numeric_limits<T>::min());
  const Point normal = GetFaceNormal(p1, p2, p3);
  const auto vanishes = [](T value) { return std::abs(value) < smallest; };
  return !(vanishes(normal.x) && vanishes(normal.y) && vanishes(normal.z));
}

template <class T>
void krTriangleCollector<T>::AddTriangle(const Point& p1, const Point& p2, const Point& p3,
                                         const Point& normal) {
  if (!IsValidTriangle(p1, p2, p3)) return;
  const auto first = static_cast<uint32_t>(points_->size());
  points_->insert(points_->end(), {p1, p2, p3});
  triangles_->push_back({first, first + 1, first + 2, normal});
}

template class krTriangleCollector<double>;
template class krTriangleCollector<float>;

}  // namespace cadcam
