/*
 * Builds the frame of a tool from its axis, or takes over three given axes, and refuses
 * coordinates that are not finite.
 */
#include "collision/contact/tippunkt.h"

#include "collision/contact/fehler.h"

namespace prof {

namespace {

void requireFinite(const Vektor& v) {
  // One NAN or infinity spoils the sum, and opposite infinities add up to NAN, so a single test
  // covers all three.
  if (!std::isfinite(v.x + v.y + v.z)) throw TippunktFehler();
}

}  // namespace

Tippunkt::Tippunkt(const Vektor& point, const Vektor& xAxis, const Vektor& yAxis, const Vektor& zAxis)
    : ursprung(point), x(xAxis), y(yAxis), z(zAxis) {
  for (const Vektor& v : {point, xAxis, yAxis, zAxis}) requireFinite(v);
}

Tippunkt::Tippunkt(const Vektor& point, const Vektor& axis) : ursprung(point) {
  requireFinite(point);
  requireFinite(axis);
  const double planLength = vecLen2(axis);
  // Nearly vertical axes would divide by almost zero, so they keep the default frame or its
  // downward turn. Otherwise (0.6, 0, 0.8) gives x = (0, -1, 0) and y = (0.8, 0, -0.6).
  if (planLength >= kLaenge) {
    x = {axis.y / planLength, -axis.x / planLength, 0};
    y = {axis.x * axis.z / planLength, axis.y * axis.z / planLength, -planLength};
    z = axis;
  } else if (axis.z < 0) {
    // y turns together with z, which keeps the frame right-handed.
    y = {0, -1, 0};
    z = {0, 0, -1};
  }
}

}  // namespace prof
