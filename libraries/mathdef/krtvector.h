// 2D and 3D vectors of the analytic geometry. A vector of length 1e-12 or less normalises to zero.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "mathdef/krtpoint.h"

namespace mathdef {

// Small value types for direction arithmetic, with explicit conversions from and to the point
// types so that the two families don't mix by accident. Arithmetic gives new values, and the
// lengths come from the dot product of a vector with itself. Unlike the points, these vectors
// don't raise when they are too short to normalise, so a caller that needs a direction has to test
// for the zero vector. GetOrthonormalPair builds on the 3D type to complete a direction to a
// perpendicular frame.
template <class T>
struct krTVector2 {
  T x = 0, y = 0;

  constexpr krTVector2() = default;
  constexpr krTVector2(T vx, T vy) : x(vx), y(vy) {}
  constexpr explicit krTVector2(const cadcam::krTPoint2d<T>& p) : x(p.x), y(p.y) {}
  constexpr explicit operator cadcam::krTPoint2d<T>() const { return {x, y}; }

  constexpr void SetY(T value) { y = value; }
  // Exact comparison without a tolerance, so results of different calculations rarely match.
  friend constexpr bool operator==(const krTVector2&, const krTVector2&) = default;
  friend constexpr krTVector2 operator+(const krTVector2& a, const krTVector2& b) {
    return {a.x + b.x, a.y + b.y};
  }
  friend constexpr krTVector2 operator-(const krTVector2& a, const krTVector2& b) {
    return {a.x - b.x, a.y - b.y};
  }
  friend constexpr krTVector2 operator*(const krTVector2& a, T s) { return {a.x * s, a.y * s}; }
  friend constexpr krTVector2 operator*(T s, const krTVector2& a) { return a * s; }
  // Division by exactly 0 gives (1e308, 1e308), in float the largest number.
  friend constexpr krTVector2 operator/(const krTVector2& a, T s) {
    // The smaller limit is taken in double before the cast: 1e308 doesn't fit into a float.
    constexpr T kHuge = static_cast<T>(std::min<double>(1e308, std::numeric_limits<T>::max()));
    // The numerator plays no part here: (-1, 0) / 0 also gives two positive huge values.
    if (s == 0) return {kHuge, kHuge};
    return a * (1 / s);
  }

  constexpr T Dot(const krTVector2& w) const { return x * w.x + y * w.y; }
  // The sign tells the turning sense: (1, 0) with (0, 1) gives 1, the reverse order -1.
  constexpr T Cross(const krTVector2& w) const { return x * w.y - y * w.x; }
  T Length() const { return std::sqrt(Dot(*this)); }
  krTVector2 Normalized() const {
    const T length = Length();
    // A NaN length fails the comparison too and ends as the zero vector.
    return length > 1e-12 ? *this * (1 / length) : krTVector2();
  }
  void Normalize() { *this = Normalized(); }
};

template <class T>
struct krTVector3 {
  T x = 0, y = 0, z = 0;

  constexpr krTVector3() = default;
  constexpr krTVector3(T vx, T vy, T vz) : x(vx), y(vy), z(vz) {}
  constexpr explicit krTVector3(const cadcam::krTPoint3d<T>& p) : x(p.x), y(p.y), z(p.z) {}
  constexpr explicit operator cadcam::krTPoint3d<T>() const { return {x, y, z}; }

  // Takes 0 to 2; there is no range check, and other indices give z.
  constexpr T& operator[](int i) { return i == 0 ? x : i == 1 ? y : z; }
  constexpr const T& operator[](int i) const { return i == 0 ? x : i == 1 ? y : z; }
  friend constexpr bool operator==(const krTVector3&, const krTVector3&) = default;
  friend constexpr krTVector3 operator+(const krTVector3& a, const krTVector3& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
  }
  friend constexpr krTVector3 operator-(const krTVector3& a, const krTVector3& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
  }
  friend constexpr krTVector3 operator-(const krTVector3& a) { return {-a.x, -a.y, -a.z}; }
  friend constexpr krTVector3 operator*(const krTVector3& a, T s) { return {a.x * s, a.y * s, a.z * s}; }
  friend constexpr krTVector3 operator*(T s, const krTVector3& a) { return a * s; }

  constexpr T Dot(const krTVector3& w) const { return x * w.x + y * w.y + z * w.z; }
  // Right-handed: the x axis crossed with the y axis gives the z axis.
  constexpr krTVector3 Cross(const krTVector3& w) const {
    return {y * w.z - z * w.y, z * w.x - x * w.z, x * w.y - y * w.x};
  }
  T Length() const { return std::sqrt(Dot(*this)); }
  krTVector3 Normalized() const {
    const T length = Length();
    return length > 1e-12 ? *this * (1 / length) : krTVector3();
  }
  void Normalize() { *this = Normalized(); }
  // Returns the vector itself, so that the call can stand inside an expression.
  krTVector3& NormalizeSelf() { return *this = Normalized(); }
};

// Two unit vectors perpendicular to a direction that is not zero and to each other; for one alone take
// GetPerpendicular, which chooses another. The first lies in the xz plane when
// |x| >= |y|, else in the yz plane.
inline void GetOrthonormalPair(krTVector3<double>& first, krTVector3<double>& second,
                               krTVector3<double> direction, bool isUnitLength) {
  // The direction is a copy, so the caller's vector stays as it is. If the flag is set for a
  // direction of another length, the second vector gets that length.
  if (!isUnitLength) direction.Normalize();
  const auto [x, y, z] = direction;
  // Leaving out the smaller of x and y keeps the sum under the root at 1/2 or more for a unit
  // vector, so the division can't blow up. For (0, 0, 1) the pair is (-1, 0, 0) and (0, -1, 0).
  if (std::abs(x) >= std::abs(y)) {
    const double r = 1 / std::sqrt(x * x + z * z);
    first = {-z * r, 0, x * r};
  } else {
    const double r = 1 / std::sqrt(y * y + z * z);
    first = {0, z * r, -y * r};
  }
  second = direction.Cross(first);
}

}  // namespace mathdef
