/*
 * Measures a lens in the half-plane by two circles of radius kugelradius_, whose centres sit at
 * the flat radius, each across the rim's height from its arch. Stuetzpunkt, Lage and Tiefster ask
 * IsVomRand whether rim or arch answers. Tiefster only finds a height on the curve; Lage turns it
 * into distance and normals. Bad dimensions throw in getVersatz before the base is built, since
 * the base's hull radius needs it.
 */
#include "collision/contact/linse.h"

#include <algorithm>

#include "collision/contact/fehler.h"

namespace prof {

namespace {

// How far the arches' centres lie beyond the rim's height.
double getVersatz(double hoehe, double breite, double flachradius) {
  const bool isPossible =
      hoehe >= kLaenge && flachradius >= -kLaenge && 2 * flachradius + hoehe <= breite + kLaenge;
  if (!isPossible) throw WerkzeugFehler();
  const double width = breite - 2 * flachradius;
  // At the rim, radius² = versatz² + (width / 2)² with radius = hoehe / 2 + versatz. Height 2 and
  // width 6 give 4 * 8 / 8 = 4, hence a radius of 5. The clamp catches a width that the tolerance
  // lets fall just short of the height.
  return std::max(0.0, (width - hoehe) * (width + hoehe) / (4 * hoehe));
}

// The farthest point from the frame's origin is a rim, unless an arch bulges away from it.
double getHuellradius(double hoehe, double breite, double flachradius, double z_unten) {
  const double offset = getVersatz(hoehe, breite, flachradius), middle = z_unten + hoehe / 2;
  double farthest = std::max({std::hypot(middle, breite / 2), std::hypot(z_unten, flachradius),
                              std::hypot(z_unten + hoehe, flachradius)});
  for (const double side : {-1.0, 1.0}) {
    const double centre = side * middle - offset;
    // A circle is farthest from the origin on the ray through its centre. That counts only if the
    // ray leaves through the arch, between the axis direction and the rim's normal.
    if (centre > 0 && centre * (breite / 2 - flachradius) >= offset * flachradius) {
      farthest = std::max(farthest, std::hypot(centre, flachradius) + hoehe / 2 + offset);
    }
  }
  return farthest;
}

}  // namespace

Linse_flach::Linse_flach(double hoehe, double breite, double flachradius, double z_unten)
    : Werkzeug_irreg(getHuellradius(hoehe, breite, flachradius, z_unten),
                     {z_unten, std::max(0.0, flachradius)}, {z_unten + hoehe, std::max(0.0, flachradius)}),
      rand_{z_unten + hoehe / 2, breite / 2},
      versatz_(getVersatz(hoehe, breite, flachradius)),
      kugelradius_(hoehe / 2 + versatz_) {}

double Linse_flach::RadiusInHoehe(double z) const {
  if (z < unten_.z || z > oben_.z) return 0;
  const double height = std::abs(z - rand_.z) + versatz_;
  return oben_.r + std::sqrt(std::max(0.0, (kugelradius_ - height) * (kugelradius_ + height)));
}

Profilpunkt Linse_flach::Stuetzpunkt(Profilpunkt direction) const {
  if (IsVomRand(direction)) return rand_;
  return GetZentrum(direction.z > 0) + direction * (kugelradius_ / direction.Length());
}

Profillage Linse_flach::Lage(Profilpunkt point) const {
  const bool isTop = point.z > rand_.z;
  // Over a face the arch's centre moves along below the point.
  Profilpunkt centre = GetZentrum(isTop);
  // Over the flat this leaves no radial part, so the normal is exactly axial.
  centre.r = std::min(centre.r, point.r);
  const Profilpunkt fromCentre = point - centre, fromRim = point - rand_;
  const double length = fromCentre.Length();

  Profillage lage;
  if (length > kugelradius_) {
    if (IsVomRand(fromRim)) {
      const double distance = fromRim.Length();
      const Profilpunkt normal = fromRim * (1 / distance);
      lage = {distance, rand_, normal, normal};
    } else {
      const Profilpunkt normal = fromCentre * (1 / length);
      lage = {length - kugelradius_, centre + normal * kugelradius_, normal, normal};
    }
    // Within kLaenge the direction from the rim is rounding, so the point is treated below as
    // touching, with the circle's normal.
    if (lage.abstand > kLaenge) return lage;
  }
  const Profilpunkt normal = length < kLaenge ? (isTop ? kAufwaerts : kAbwaerts) : fromCentre * (1 / length);
  lage = {std::min(0.0, length - kugelradius_), point, normal, normal};
  // At the rim's height both arches are equally near, so the second normal mirrors the first.
  if (std::abs(fromRim.z) <= kLaenge) lage.normale2.z = -normal.z;
  return lage;
}

Werkzeug::Tiefpunkt Linse_flach::Tiefster(const Profilkurve& curve) const {
  const auto answer = [&](double height) -> Tiefpunkt { return {height, Lage(curve.GetPoint(height))}; };
  const double middle = curve.GetHeight(rand_.z), radius = radiusOnEllipse(curve, middle);
  // Past this line radius is above 0, so the slope below can divide by it.
  if (radius <= oben_.r) return answer(middle);
  if (radius <= rand_.r + kLaenge) {
    // Both arches are equally near at the rim's height: deeper goes only what leaves it flat enough.
    const double slope = curve.k * std::abs(middle - curve.h0) / radius;
    // Towards h0 the radius shrinks by slope per unit of height, while the nearer arch closes in.
    // With versatz_ 4, flat radius 0 and radius 2, only a slope above 2 leads deeper.
    if (slope * (radius - oben_.r) <= versatz_) return answer(middle);
    return answer(contactDebugSolve(GetZentrum(middle < curve.h0), curve));
  }
  const double nearRim = contactDebugSolve(rand_, curve);
  const Profilpunkt fromRim = curve.GetPoint(nearRim) - rand_;
  if (IsVomRand(fromRim)) return answer(nearRim);
  const double nearArch = contactDebugSolve(GetZentrum(fromRim.z > 0), curve);
  // Of a curve that all but touches the rim the direction is rounding: it may lead past the arch.
  return answer(IsVomRand(curve.GetPoint(nearArch) - rand_) ? nearRim : nearArch);
}

}  // namespace prof
