// The frame of a rotary axis, for the maps of where a tilted tool collides.
#pragma once

#include "mathdef/krtcylcoordspace.h"

namespace collMap {

class KR_EXPORT krVirtualRotator {
 public:
  using Point = cadcam::krTPoint3d<double>;

  // A zero axis raises 2189.
  explicit krVirtualRotator(const Point& axis);

  const Point& GetAxis() const { return space_.GetRotationAxis(); }
  const Point& GetZeroDegreeVector() const { return space_.GetZeroDegreeVector(); }
  const Point& Get90DegreeVector() const { return space_.Get90DegreeVector(); }
  // Turns a point about the origin until the axis is z.
  Point Rotate(const Point& p) const {
    return {GetZeroDegreeVector().Dot(p), Get90DegreeVector().Dot(p), GetAxis().Dot(p)};
  }

 private:
  cadcam::krTCylCoordSpace<double> space_;
};

}  // namespace collMap
