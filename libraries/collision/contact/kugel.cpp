/*
 * Reduces every question about the ball to one about its centre, which lies on the axis at
 * z_mitte_. Tiefster takes the point of the curve nearest to that centre and leaves distance and
 * normal to Lage.
 */
#include "collision/contact/kugel.h"

#include <algorithm>

#include "collision/contact/fehler.h"

namespace prof {

// The hull radius is the centre's distance from the origin plus the radius: radius 5 and z_unten 2
// give 7 + 5 = 12.
Kugel::Kugel(double radius, double z_unten)
    : Werkzeug(std::abs(radius + z_unten) + radius, radius + z_unten),
      radius_(radius),
      z_mitte_(radius + z_unten) {
  // Negated so that a radius that is no number also throws.
  if (!(radius >= kLaenge)) throw WerkzeugFehler();
}

double Kugel::RadiusInHoehe(double z) const {
  const double height = z - z_mitte_;
  return std::sqrt(std::max(0.0, radius_ * radius_ - height * height));
}

Profilpunkt Kugel::Stuetzpunkt(Profilpunkt direction) const {
  return Profilpunkt{z_mitte_, 0} + direction * (radius_ / direction.Length());
}

Profillage Kugel::Lage(Profilpunkt point) const {
  const Profilpunkt centre{z_mitte_, 0}, fromCentre = point - centre;
  const double length = fromCentre.Length();
  // At the centre the whole surface is equally near.
  const Profilpunkt normal = length < kLaenge ? Profilpunkt{0, 1} : fromCentre * (1 / length);
  return {length - radius_, length > radius_ ? centre + normal * radius_ : point, normal, normal};
}

Werkzeug::Tiefpunkt Kugel::Tiefster(const Profilkurve& curve) const {
  const double height = nearestProfilePointOnAxis(curve, z_mitte_);
  return {height, Lage(curve.GetPoint(height))};
}

}  // namespace prof
