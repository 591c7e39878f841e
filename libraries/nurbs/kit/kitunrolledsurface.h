// A surface whose parameters run on where it is closed.
#pragma once

#include "nurbs/kit/kitsurface.h"

namespace kit {

// Places are points that hold u, v and 0. The surface must outlive this object.
class KR_EXPORT UnrolledSurface {
 public:
  explicit UnrolledSurface(const Surface& surface);

  const Surface& Get() const { return surface_; }
  // For u, number 0, and v, number 1.
  Interval GetDomain(int k) const { return k == 0 ? surface_.GetDomainU() : surface_.GetDomainV(); }
  // After which step the surface repeats itself; 0 where it isn't closed.
  double GetPeriod(int k) const { return periods_[k]; }

  // Whether it is closed, or shrinks to a point, at all its ends.
  bool IsBoundless() const;

  // The same place inside the domain. Where the surface isn't closed, that is the nearest one.
  Point ToDomain(Point place) const;
  Point GetPoint(const Point& place) const;
  // A pole is where the surface has only one point, whatever the other parameter.
  bool IsAtPole(const Point& place) const;
  // The same point, with the parameter of the nearest pole; there must be one.
  Point MoveToPole(Point place) const;
  // The whole periods that bring a place closest to the last one. Where half a period is left either way, as
  // can be at poles, the way there then has the surface on its left.
  Point GetMove(const Point& last, const Point& next) const;

 private:
  const Surface& surface_;
  Point periods_;
  std::array<bool, 4> poles_;
};

// Moves a curve of the parameter plane.
KR_EXPORT void MoveCurve(Curve& curve, const Point& move);

}  // namespace kit
