/*
 * Classifies what two boxes share by the sign of their overlap along each axis.
 */
#include "cadcam/intersect/krboxrelation.h"

namespace cadcam::krIntersection {

BoxRelation GetBoxRelation(const kr2dBoundingBox<double>& a, const kr2dBoundingBox<double>& b) {
  const double width = std::min(a.max.x, b.max.x) - std::max(a.min.x, b.min.x);
  const double height = std::min(a.max.y, b.max.y) - std::max(a.min.y, b.min.y);
  if (width < 0 || height < 0) return BoxRelation::Disjoint;
  if (width > 0 && height > 0) return BoxRelation::Area;
  // In both axes, 0 to 1 against 1 to 2 gives 0 and 0, a corner.
  return width == 0 && height == 0 ? BoxRelation::Corner : BoxRelation::Side;
}

}  // namespace cadcam::krIntersection
