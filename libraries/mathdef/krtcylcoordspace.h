// Cylindrical coordinates around a rotation axis.
//
// The radius is the distance from the axis, the height runs along the axis from the origin, and the angle
// turns counter-clockwise about the axis from the zero-degree vector, in radians. The conversions are exact
// for unit vectors.
#pragma once

#include "mathdef/krboundingbox.h"

namespace cadcam {

template <class T>
struct krTCylPoint {
  T radius = 0, height = 0, angle = 0;
  friend constexpr bool operator==(const krTCylPoint&, const krTCylPoint&) = default;
};

template <class T>
class krTCylCoordSpace {
 public:
  using Point = krTPoint3d<T>;

  // No valid space: every point converts to the origin.
  krTCylCoordSpace() = default;
  // Stores the vectors unchanged. Vectors shorter than 1e-6 and vectors that are not perpendicular raise.
  krTCylCoordSpace(const Point& origin, const Point& axis, const Point& zeroDegree);
  // Chooses the zero-degree vector by the axis alone; a zero axis raises 2189. The axis is stored unchanged
  // here, too, and needs length 1.
  krTCylCoordSpace(const Point& origin, const Point& axis);

  const Point& GetOrigin() const { return origin_; }
  const Point& GetRotationAxis() const { return axis_; }
  const Point& GetZeroDegreeVector() const { return zeroDegree_; }
  const Point& Get90DegreeVector() const { return ninetyDegree_; }

  Point ToCartesian(const krTCylPoint<T>& p) const;
  // The angle lies in (-pi, pi], and is 0 for points within 1e-12 of the axis.
  krTCylPoint<T> ToCylindrical(const Point& p) const;
  T GetAngle(const Point& p) const { return ToCylindrical(p).angle; }
  // Radius and height alone: much quicker.
  krTPoint2d<T> ToProfile(const Point& p) const;
  // The direction in which a point at this angle moves when the angle grows.
  Point GetTangentDirection(T angle) const;
  // The largest distance of a corner of the box from the axis; an empty box raises.
  T GetMaxRadiusOfBox(const kr3dBoundingBox<T>& box) const;

  // Gives all twelve numbers to an archive: cache keys change with every bit of them.
  template <class Archive>
  void serialize(Archive& archive, unsigned int) {
    for (Point* p : {&origin_, &axis_, &zeroDegree_, &ninetyDegree_}) archive & p->x & p->y & p->z;
  }

 private:
  Point origin_, axis_, zeroDegree_, ninetyDegree_;
};

extern template class KR_EXPORT krTCylCoordSpace<double>;

}  // namespace cadcam
