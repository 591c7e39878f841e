// A right-handed frame in space, given by its origin, its main axis (the local z direction) and a reference
// axis that fixes the turn about it.
#pragma once

#include "mathdef/krmatrix.h"

namespace cadcam {

class KR_EXPORT krFrame3d {
 public:
  using Point = krTPoint3d<double>;

  // The world frame.
  krFrame3d() = default;
  // The axes may have any length; a zero axis raises 2189. The reference axis needs not be perpendicular to
  // the main axis: its perpendicular part is the local x direction.
  krFrame3d(const Point& origin, const Point& mainAxis, const Point& referenceAxis)
      : origin_(origin), mainAxis_(mainAxis.Normalized()), referenceAxis_(referenceAxis.Normalized()) {}
  friend bool operator==(const krFrame3d&, const krFrame3d&) = default;

  const Point& GetOrigin() const { return origin_; }
  const Point& GetMainAxis() const { return mainAxis_; }
  const Point& GetReferenceAxis() const { return referenceAxis_; }
  // Stores the axis unchanged; it must have unit length.
  void SetMainAxis(const Point& mainAxis) { mainAxis_ = mainAxis; }

  // Maps local to world coordinates. A reference axis parallel to the main axis raises 2189, unless it is the
  // world x axis.
  krMatrix<double, 4, 4> GetMatrix() const;

 private:
  Point origin_, mainAxis_{0, 0, 1}, referenceAxis_{1, 0, 0};
};

}  // namespace cadcam
