/*
 * Converts points between Cartesian and cylindrical coordinates by means of three stored
 * directions: the axis, the zero-degree vector and their cross product. Points are projected onto
 * these by dot products and rebuilt as their weighted sum. Nothing is normalized, so directions of
 * another length than 1 scale the results.
 */
#include "mathdef/krtcylcoordspace.h"

#include <cmath>

#include "mathdef/krangles.h"

namespace cadcam {
namespace {

[[noreturn]] void Fail(const wchar_t* what) {
  throw misc::krException(0, misc::krstring(L"cadcam::Check: ") + what);
}

// Compares squares: lengths up to 1e-6 count as zero, and so do vectors that are no numbers.
template <class T>
void Check(const krTPoint3d<T>& origin, const krTPoint3d<T>& axis, const krTPoint3d<T>& zeroDegree) {
  if (!std::isfinite(origin.SquaredLength())) Fail(L"Point of the rotation axis is not finite");
  // The negated comparison also catches NaN, for which a plain <= 1e-12 would be false and let the
  // vector pass.
  if (!(axis.SquaredLength() > 1e-12)) Fail(L"Rotation axis vector has zero length");
  if (!(zeroDegree.SquaredLength() > 1e-12)) Fail(L"Zero degree vector has zero length");
  if (!(std::abs(axis.Dot(zeroDegree)) <= 1e-12)) Fail(L"Zero degree vector is not orthogonal");
}

}  // namespace

template <class T>
krTCylCoordSpace<T>::krTCylCoordSpace(const Point& origin, const Point& axis, const Point& zeroDegree)
    : origin_(origin), axis_(axis), zeroDegree_(zeroDegree), ninetyDegree_(axis.Cross(zeroDegree)) {
  Check(origin_, axis_, zeroDegree_);
}

template <class T>
krTCylCoordSpace<T>::krTCylCoordSpace(const Point& origin, const Point& axis)
    : krTCylCoordSpace(origin, axis, GetPerpendicular(axis)) {}

template <class T>
krTPoint3d<T> krTCylCoordSpace<T>::ToCartesian(const krTCylPoint<T>& p) const {
  T sine, cosine;
  mathdef::FastSinCos(p.angle, sine, cosine);
  return origin_ + p.height * axis_ + p.radius * (cosine * zeroDegree_ + sine * ninetyDegree_);
}

template <class T>
krTPoint2d<T> krTCylCoordSpace<T>::ToProfile(const Point& p) const {
  const Point d = p - origin_;
  const T u = d.Dot(zeroDegree_), v = d.Dot(ninetyDegree_);
  return {std::sqrt(u * u + v * v), d.Dot(axis_)};
}

template <class T>
krTCylPoint<T> krTCylCoordSpace<T>::ToCylindrical(const Point& p) const {
  const Point d = p - origin_;
  const T u = d.Dot(zeroDegree_), v = d.Dot(ninetyDegree_);
  const T radius = std::sqrt(u * u + v * v);
  // For u = -1 and v = -0.0, adding 0 makes v +0.0 and the angle pi. Near the axis, rounding alone
  // would decide the angle.
  return {radius, d.Dot(axis_), radius > 1e-12 ? std::atan2(v + 0, u) : 0};  // -0.0 would give -pi
}

template <class T>
krTPoint3d<T> krTCylCoordSpace<T>::GetTangentDirection(T angle) const {
  T sine, cosine;
  mathdef::FastSinCos(angle, sine, cosine);
  // This is the derivative of ToCartesian by the angle, without the radius: at angle 0 it is the
  // 90-degree vector.
  return cosine * ninetyDegree_ - sine * zeroDegree_;
}

template <class T>
T krTCylCoordSpace<T>::GetMaxRadiusOfBox(const kr3dBoundingBox<T>& box) const {
  if (!box.IsInitialized()) throw misc::krException(0, L"Uninitialized iterator of bounding box");
  T largest = 0;
  for (int corner = 0; corner < 8; ++corner) {
    // For a unit axis the cross product is as long as the distance from the axis: (3, 4, 5) and
    // the z axis give 25, so 5. No inner point of a box lies farther out than its farthest corner.
    largest = std::max(largest, (box.GetCorner(corner) - origin_).Cross(axis_).SquaredLength());
  }
  return std::sqrt(largest);
}

template class krTCylCoordSpace<double>;

}  // namespace cadcam
