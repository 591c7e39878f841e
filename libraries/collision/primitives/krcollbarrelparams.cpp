/*
 * Derives the missing dimensions of a barrel from its arc, by the right triangle between the arc's
 * centre, a point on the arc and the centre's height, and builds the profile element from them.
 * The constructors call these getters while the object is still being built, so the shape must
 * stay declared before the element.
 */
#include "collision/primitives/krcollbarrelparams.h"

#include <algorithm>
#include <cmath>

namespace cc {

krCollBarrelParams::krCollBarrelParams(const Shape& shape, double z, const krTolerance& tolerance)
    : krCollPrimitiveGeoParams(z, tolerance),
      shape_(shape),
      element_(CreateBarrelElement(GetBottomRadius(), shape.topRadius, shape.height, GetProfileRadius(), 0)) {
}

// With largest radius 10, offset 40 and top radius 9 the arc has radius 50 and the result is
// sqrt(1 * 99) = 9.95.
double krCollBarrelParams::GetCentreToTop() const {
  const double radius = GetProfileRadius(), top = shape_.centreOffset + shape_.topRadius;
  return std::sqrt((radius - top) * (radius + top));
}

double krCollBarrelParams::GetBottomRadius() const {
  const double radius = GetProfileRadius(), height = GetCentreHeight();
  return std::sqrt(std::max(0.0, (radius - height) * (radius + height))) - shape_.centreOffset;
}

// The element reaches at least up to the arc's centre, even if the shape's height ends below it.
krCollBarrelAdvancedParams::krCollBarrelAdvancedParams(const Shape& shape, double z,
                                                       const krTolerance& tolerance)
    : krCollPrimitiveGeoParams(z, tolerance),
      shape_(shape),
      element_(
          CreateBarrelElement(GetBottomRadius(), shape.topRadius,
                              shape.centreHeight + 1e-12 >= shape.height ? shape.centreHeight : shape.height,
                              GetProfileRadius(), 0)) {}

double krCollBarrelAdvancedParams::GetBottomRadius() const {
  const double radius = GetProfileRadius(), height = shape_.centreHeight;
  return std::sqrt((radius - height) * (radius + height)) + shape_.centreRadius;
}

double krCollBarrelAdvancedParams::GetTopAboveCentre() const {
  return shape_.height >= shape_.centreHeight - 1e-12 ? shape_.height - shape_.centreHeight : 0;
}

}  // namespace cc
