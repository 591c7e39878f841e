// Where the tool is: one position, or a straight move between two.
#pragma once

#include "mathdef/krtpoint.h"
#include "misc/krexception.h"

namespace cc {

struct KR_EXPORT krStaticPos {
  using Point = cadcam::krTPoint3d<double>;

  krStaticPos() = default;
  // Normalizes both directions; a zero vector raises 2189.
  krStaticPos(const Point& point, const Point& axis, const Point& reference)
      : point(point), axis(axis.Normalized()), reference(reference.Normalized()) {}

  Point point;
  Point axis{0, 0, 1};  // from the tip towards the shank
  Point reference{1, 0, 0};
};

// Straight for the tip, while the tool turns evenly. The parameter runs from 0 at the start to 1 at the end.
class KR_EXPORT krDynamicPos {
 public:
  using Point = cadcam::krTPoint3d<double>;

  krDynamicPos() = default;
  // Axes that are opposite or too short raise a CollCoreException.
  krDynamicPos(const krStaticPos& start, const krStaticPos& end);
  krDynamicPos(const Point& start, const Point& end, const Point& axis)
      : krDynamicPos(krStaticPos(start, axis, {1, 0, 0}), krStaticPos(end, axis, {1, 0, 0})) {}

  const krStaticPos& GetStart() const { return start_; }
  const krStaticPos& GetEnd() const { return end_; }
  // Where checks have the tool then. The reference becomes perpendicular to the axis. Also beyond the ends.
  krStaticPos GetPositionAt(double t) const;
  krDynamicPos GetSubMove(double from, double to) const { return {GetPositionAt(from), GetPositionAt(to)}; }
  // On the tool axis, so far above the tip.
  Point GetStartAxisPoint(double height) const { return start_.point + start_.axis * height; }
  Point GetEndAxisPoint(double height) const { return end_.point + end_.axis * height; }

 private:
  krStaticPos start_, end_;
};

}  // namespace cc
