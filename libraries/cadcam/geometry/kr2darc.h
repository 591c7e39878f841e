// A circular arc of the plane. Angles are in degrees; a positive sweep runs counter-clockwise.
#pragma once

#include "cadcam/geometry/kr2dgeometryvisitor.h"

namespace cadcam {

template <class T>
class KR_EXPORT kr2dArc : public kr2dGeometry<T> {
 public:
  using Point = krTPoint2d<T>;
  using Box = kr2dBoundingBox<T>;

  // The radius is 0 or more, the start angle lies in 0 to 360 and the sweep in -360 to 360, ends included;
  // anything else raises misc::krRangeException.
  kr2dArc(const Point& center, T radius, T startAngle, T sweepAngle);
  // The arc between two points, which it then has exactly as its ends. Equal points give a full circle when
  // clockwise and a sweep of 0 otherwise. Points at different distances from the center raise.
  kr2dArc(const Point& center, const Point& start, const Point& end, bool clockwise);
  // An arc that must connect two points, which it then has exactly as its ends. Raises when it misses them by
  // more than rounding; the slack says how many times as far they may be off. What rounding may do depends on
  // where the ends are: a part of an arc needs kPartSlack to take over an end of the whole.
  static constexpr T kPartSlack = 2;
  kr2dArc(const Point& center, T radius, T startAngle, T sweepAngle, const Point& start, const Point& end,
          T slack = 1);

  // Changes nothing when a value is refused.
  void Set(const Point& center, T radius, T startAngle, T sweepAngle);
  // Keeps the start angle.
  void SetSweepAngle(T sweepAngle);

  const Point& GetCenter() const { return center_; }
  T GetRadius() const { return radius_; }
  // In the direction of travel. The start angle of a reversed arc lies in [0, 360).
  T GetStartAngle() const;
  T GetSweepAngle() const { return isReversed_ ? -sweep_ : sweep_; }
  bool IsClockwise() const { return GetSweepAngle() < 0; }
  // The point of the whole circle in a direction.
  Point GetPointAtAngle(T degrees) const;

  void AcceptVisitor(kr2dGeometryVisitor<T>& visitor) override { visitor.Visit(*this); }
  void AcceptVisitor(kr2dGeometryConstVisitor<T>& visitor) const override { visitor.Visit(*this); }
  Box GetBoundingBox() const override;
  Point GetStartPoint() const override { return start_; }
  Point GetEndPoint() const override { return end_; }
  bool IsValid(T) const override { return true; }
  T GetLength() const override;
  void Reverse() override;

 private:
  void SetCircle(const Point& center, T radius, T startAngle, T sweepAngle);

  // Angles as they were set; a reversed arc travels them backwards, so that reversing twice restores it.
  Point center_;
  T radius_ = 0, startAngle_ = 0, sweep_ = 0;
  bool isReversed_ = false;
  Point start_, end_;
};

}  // namespace cadcam
