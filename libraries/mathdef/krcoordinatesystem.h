// A Cartesian frame, axis records, and knot vectors of surfaces.
#pragma once

#include <cstddef>
#include <vector>

#include "mathdef/krtpoint.h"

// Origin and three axes. The axes are stored as given.
class KR_EXPORT krCoordinateSystem {
 public:
  using Point = cadcam::krTPoint3d<double>;

  // A line through two points. The world axes have their own types.
  enum AxisType { AxisX, AxisY, AxisZ, AxisOther };
  struct Axis {
    AxisType type;
    Point p, q;
  };

  krCoordinateSystem() = default;
  krCoordinateSystem(const Point& origin, const Point& x, const Point& y, const Point& z)
      : origin_(origin), x_(x), y_(y), z_(z) {}
  friend bool operator==(const krCoordinateSystem&, const krCoordinateSystem&) = default;

  const Point& GetOrigin() const { return origin_; }
  const Point& GetXAxis() const { return x_; }
  const Point& GetYAxis() const { return y_; }
  const Point& GetZAxis() const { return z_; }
  void SetOrigin(const Point& origin) { origin_ = origin; }
  void SetXAxis(const Point& x) { x_ = x; }
  void SetYAxis(const Point& y) { y_ = y; }
  void SetZAxis(const Point& z) { z_ = z; }

  Point ToGlobalPoint(const Point& p) const { return origin_ + p.x * x_ + p.y * y_ + p.z * z_; }
  Point ToGlobalVector(const Point& v) const { return v.x * x_ + v.y * y_ + v.z * z_; }
  Point ToLocalVector(const Point& v) const { return {v.Dot(x_), v.Dot(y_), v.Dot(z_)}; }

  // True for a right-handed frame of perpendicular axes of any length.
  // A zero axis raises 3420, 3421 or 3422.
  bool IsCoordinateSystemValid() const;

  // World axes by type; any other type gives the line through p and q.
  static Axis MakeAxis(AxisType type, const Point& p, const Point& q);
  // A world axis only for the origin and its unit vector. Any other line is AxisOther, also along an axis.
  static AxisType ClassifyAxis(const Point& p, const Point& q);
  // The axis in global coordinates. A direction keeps no place and has unit length: it is that of q alone,
  // not the way from p to q.
  Axis TransformAxis(const Axis& axis, bool directionOnly) const;

 private:
  Point origin_, x_{1, 0, 0}, y_{0, 1, 0}, z_{0, 0, 1};
};

namespace cadcam {

// The knots of a surface in both directions. Indices beyond the size raise 2052.
class KR_EXPORT krUVKnotVectors {
 public:
  // A count of 0 raises 2252.
  krUVKnotVectors(size_t uCount, size_t vCount) { Resize(uCount, vCount); }
  void Resize(size_t uCount, size_t vCount);

  double GetUKnot(size_t i) const { return At(u_, i); }
  double GetVKnot(size_t i) const { return At(v_, i); }
  void SetUKnot(size_t i, double value) { At(u_, i), u_[i] = value; }
  void SetVKnot(size_t i, double value) { At(v_, i), v_[i] = value; }
  std::vector<double> GetUKnots() const { return u_; }
  std::vector<double> GetVKnots() const { return v_; }
  size_t GetUKnotsCount() const { return u_.size(); }
  size_t GetVKnotsCount() const { return v_.size(); }

 private:
  static double At(const std::vector<double>& knots, size_t i) {
    if (i >= knots.size()) throw krcadcamException(2052);
    return knots[i];
  }
  std::vector<double> u_, v_;
};

}  // namespace cadcam
