/*
 * Computes the profile of a tool with a rounded rim as a flat disc thickened by the tube radius,
 * in coordinates of height and radius. Lage measures a point from the nearest place on that disc,
 * and Tiefster finds where a curve comes closest to it.
 */
#include "collision/contact/torus.h"

#include <algorithm>

#include "collision/contact/fehler.h"

namespace prof {

Torus::Torus(double ringradius, double rohrradius, double z_unten)
    : Torus({rohrradius + z_unten, ringradius}, rohrradius) {
  // The negated test also refuses NaN.
  if (!(rohrradius >= kLaenge && ringradius >= 0)) throw WerkzeugFehler();
}

Torus::Torus(Profilpunkt ring, double rohrradius)
    : Werkzeug_irreg(ring.Length() + rohrradius, {ring.z - rohrradius, ring.r},
                     {ring.z + rohrradius, ring.r}),
      ring_(ring),
      rohrradius_(rohrradius) {}

double Torus::RadiusInHoehe(double z) const {
  if (z < unten_.z || z > oben_.z) return 0;
  const double height = z - ring_.z;
  return ring_.r + std::sqrt(std::max(0.0, rohrradius_ * rohrradius_ - height * height));
}

Profilpunkt Torus::Stuetzpunkt(Profilpunkt direction) const {
  return ring_ + direction * (rohrradius_ / direction.Length());
}

Profillage Torus::Lage(Profilpunkt point) const {
  const Profilpunkt onDisc{ring_.z, std::min(point.r, ring_.r)}, fromDisc = point - onDisc;
  const double length = fromDisc.Length();
  // A point on the disc has no direction from it: top and bottom are equally near, at the depth of
  // the tube radius.
  if (length < kLaenge) return {-rohrradius_, point, kAufwaerts, kAbwaerts};
  const Profilpunkt normal = fromDisc * (1 / length);
  return {length - rohrradius_, length > rohrradius_ ? onDisc + normal * rohrradius_ : point, normal, normal};
}

Werkzeug::Tiefpunkt Torus::Tiefster(const Profilkurve& curve) const {
  // Outside the disc a line is nearest to its rim.
  const double atDisc = curve.GetHeight(ring_.z);
  const double height = radiusOnEllipse(curve, atDisc) <= ring_.r ? atDisc : contactDebugSolve(ring_, curve);
  return {height, Lage(curve.GetPoint(height))};
}

}  // namespace prof
