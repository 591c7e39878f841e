// Plain 2D and 3D points, which also serve as directions.
#pragma once

#include <algorithm>
#include <cmath>
#include <compare>
#include <type_traits>

#include "misc/krcadcamexception.h"

namespace cadcam {

template <class T, int Rows, int Columns>
struct krMatrix;  // mathdef/krmatrix.h

template <class T>
struct krTPoint2d {
  T x = 0, y = 0;

  constexpr krTPoint2d() = default;
  constexpr krTPoint2d(T px, T py) : x(px), y(py) {}
  template <class U>
    requires(!std::is_same_v<T, U>)
  constexpr explicit krTPoint2d(const krTPoint2d<U>& p) : x(static_cast<T>(p.x)), y(static_cast<T>(p.y)) {}

  // Exact comparison; the ordering is by x, then y.
  friend constexpr bool operator==(const krTPoint2d&, const krTPoint2d&) = default;
  friend constexpr auto operator<=>(const krTPoint2d&, const krTPoint2d&) = default;

  friend constexpr krTPoint2d operator+(const krTPoint2d& a, const krTPoint2d& b) {
    return {a.x + b.x, a.y + b.y};
  }
  friend constexpr krTPoint2d operator-(const krTPoint2d& a, const krTPoint2d& b) {
    return {a.x - b.x, a.y - b.y};
  }
  friend constexpr krTPoint2d operator-(const krTPoint2d& a) { return {-a.x, -a.y}; }
  friend constexpr krTPoint2d operator*(const krTPoint2d& a, T f) { return {a.x * f, a.y * f}; }
  friend constexpr krTPoint2d operator*(T f, const krTPoint2d& a) { return {a.x * f, a.y * f}; }
  friend constexpr krTPoint2d operator/(const krTPoint2d& a, T f) { return {a.x / f, a.y / f}; }
  constexpr krTPoint2d& operator+=(const krTPoint2d& b) { return *this = *this + b; }
  constexpr krTPoint2d& operator-=(const krTPoint2d& b) { return *this = *this - b; }
  constexpr krTPoint2d& operator*=(T f) { return *this = *this * f; }

  constexpr T Dot(const krTPoint2d& b) const { return x * b.x + y * b.y; }
  // Positive when b lies to the left of this direction.
  constexpr T Cross(const krTPoint2d& b) const { return x * b.y - y * b.x; }
  constexpr T SquaredLength() const { return Dot(*this); }
  T Length() const { return std::sqrt(SquaredLength()); }
  // Unit vector; an exact zero raises 2189.
  krTPoint2d Normalized() const;
  krTPoint2d& Normalize() { return *this = Normalized(); }
};

template <class T>
struct krTPoint3d {
  T x = 0, y = 0, z = 0;

  constexpr krTPoint3d() = default;
  constexpr krTPoint3d(T px, T py, T pz) : x(px), y(py), z(pz) {}
  template <class U>
    requires(!std::is_same_v<T, U>)
  constexpr explicit krTPoint3d(const krTPoint3d<U>& p)
      : x(static_cast<T>(p.x)), y(static_cast<T>(p.y)), z(static_cast<T>(p.z)) {}

  constexpr T& operator[](int i) { return i == 0 ? x : i == 1 ? y : z; }
  constexpr const T& operator[](int i) const { return i == 0 ? x : i == 1 ? y : z; }

  // Exact comparison; the ordering is by x, then y, then z.
  friend constexpr bool operator==(const krTPoint3d&, const krTPoint3d&) = default;
  friend constexpr auto operator<=>(const krTPoint3d&, const krTPoint3d&) = default;

  friend constexpr krTPoint3d operator+(const krTPoint3d& a, const krTPoint3d& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
  }
  friend constexpr krTPoint3d operator-(const krTPoint3d& a, const krTPoint3d& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
  }
  friend constexpr krTPoint3d operator-(const krTPoint3d& a) { return {-a.x, -a.y, -a.z}; }
  friend constexpr krTPoint3d operator*(const krTPoint3d& a, T f) { return {a.x * f, a.y * f, a.z * f}; }
  friend constexpr krTPoint3d operator*(T f, const krTPoint3d& a) { return {a.x * f, a.y * f, a.z * f}; }
  friend constexpr krTPoint3d operator/(const krTPoint3d& a, T f) { return {a.x / f, a.y / f, a.z / f}; }
  constexpr krTPoint3d& operator+=(const krTPoint3d& b) { return *this = *this + b; }
  constexpr krTPoint3d& operator-=(const krTPoint3d& b) { return *this = *this - b; }
  constexpr krTPoint3d& operator*=(T f) { return *this = *this * f; }

  constexpr T Dot(const krTPoint3d& b) const { return x * b.x + y * b.y + z * b.z; }
  constexpr krTPoint3d Cross(const krTPoint3d& b) const {
    return {y * b.z - z * b.y, z * b.x - x * b.z, x * b.y - y * b.x};
  }
  constexpr T SquaredLength() const { return Dot(*this); }
  T Length() const { return std::sqrt(SquaredLength()); }
  // Unit vector; an exact zero raises 2189.
  krTPoint3d Normalized() const;
  krTPoint3d& Normalize() { return *this = Normalized(); }

  // The operations with matrices stand in mathdef/krmatrix.h; all change the point in place.
  krTPoint3d& Rotate(const krMatrix<T, 3, 3>& matrix);
  krTPoint3d& RotateAndTranslate(const krMatrix<T, 3, 3>& matrix, const krTPoint3d& translation);
  // A point is divided by its fourth component where that differs from 1; a direction never is.
  krTPoint3d& Transform(const krMatrix<T, 4, 4>& matrix, bool isDirection = false);
};

// |a + b|^2 <= 1e-12.
template <class T>
bool IsOpposite(const krTPoint3d<T>& a, const krTPoint3d<T>& b) {
  return (a + b).SquaredLength() <= 1e-12;
}
// |a x b|^2 <= tolerance.
template <class T>
bool IsParallel(const krTPoint3d<T>& a, const krTPoint3d<T>& b, double tolerance) {
  return a.Cross(b).SquaredLength() <= tolerance;
}
// True when the cosine of the angle between a and b exceeds the threshold; a zero vector raises 2189.
template <class T>
bool IsCodirectional(const krTPoint3d<T>& a, const krTPoint3d<T>& b, double cosine) {
  const krTPoint3d<T> unit = b.Normalized();
  return a.Normalized().Dot(unit) > cosine;
}
// The foot of a point on the plane normal * x = offset; the normal is a unit vector.
template <class T>
krTPoint3d<T> ProjectPointOnPlane(const krTPoint3d<T>& p, const krTPoint3d<T>& normal, T offset) {
  return p - normal * (normal.Dot(p) - offset);
}

namespace detail_ {

// Very long and very short vectors are divided by their largest coordinate first, so that no square
// overflows or vanishes.
template <class Point, class T>
Point NormalizePoint(Point p, T largest) {
  if (largest == 0) throw krcadcamException(2189);
  if (static_cast<double>(largest) > 6.1489145076e18 || static_cast<double>(largest) < 1.084202172e-19) {
    p = p / largest;
  }
  return p / p.Length();
}

}  // namespace detail_

template <class T>
krTPoint2d<T> krTPoint2d<T>::Normalized() const {
  return detail_::NormalizePoint(*this, std::max(std::abs(x), std::abs(y)));
}

template <class T>
krTPoint3d<T> krTPoint3d<T>::Normalized() const {
  return detail_::NormalizePoint(*this, std::max({std::abs(x), std::abs(y), std::abs(z)}));
}

// A unit vector perpendicular to a direction, the same one for every length; a zero direction raises 2189.
template <class T>
krTPoint3d<T> GetPerpendicular(const krTPoint3d<T>& direction) {
  const krTPoint3d<T> u = direction.Normalized();
  const krTPoint3d<T> k(u.z * u.z - u.y * u.x, u.x * u.x - u.z * u.y, u.y * u.y - u.z * u.x);
  // All three vanish at the diagonal of the axes, and beside it little but their rounding is left.
  return (k.SquaredLength() < 1e-6 ? krTPoint3d<T>(u.z, 0, -u.x) : k).Normalized();
}

template <class Point>
auto SquaredDistance(const Point& a, const Point& b) {
  return (b - a).SquaredLength();
}
template <class Point>
auto Distance(const Point& a, const Point& b) {
  return (b - a).Length();
}

}  // namespace cadcam

namespace misc {

// "(x, y)" and "(x, y, z)". 0 decimals mean six, as for numbers.
template <class T>
krstring ToString(const cadcam::krTPoint2d<T>& p, unsigned short decimals = 5) {
  return L"(" + ToString(p.x, decimals) + L", " + ToString(p.y, decimals) + L")";
}
template <class T>
krstring ToString(const cadcam::krTPoint3d<T>& p, unsigned short decimals = 5) {
  return L"(" + ToString(p.x, decimals) + L", " + ToString(p.y, decimals) + L", " + ToString(p.z, decimals) +
         L")";
}

}  // namespace misc
