#include "collision/contact/kegelstumpf.h"

#include <algorithm>

#include "collision/contact/fehler.h"

namespace prof {

namespace {

void require(bool isFitting) {
  if (!isFitting) throw WerkzeugFehler();
}

}  // namespace

Kegelstumpf::Kegelstumpf(double hoehe, double r_unten, double r_oben, double z_unten)
    : Werkzeug_irreg(std::max(std::hypot(r_unten, z_unten), std::hypot(r_oben, z_unten + hoehe)),
                     {z_unten, r_unten}, {z_unten + hoehe, r_oben}),
      hoehe_(hoehe),
      steigung_((r_oben - r_unten) / hoehe),
      z_mitte_(z_unten + hoehe / 2),
      mantellaenge_(std::hypot(hoehe, r_oben - r_unten)) {
  require(hoehe >= kLaenge && r_unten >= kLaenge && r_oben >= kLaenge && std::isfinite(GetHuellradius()));
  const double slant = std::sqrt(1 + steigung_ * steigung_);
  mantelrichtung_ = {1 / slant, steigung_ / slant};
  mantelnormale_ = {-mantelrichtung_.r, mantelrichtung_.z};
  // The slopes slant - steigung and slant + steigung are reciprocals; the sum keeps its digits.
  const double steep = slant + std::abs(steigung_);
  const double bottomSlope = steigung_ > 0 ? -1 / steep : -steep;
  halbierende_unten_ = {bottomSlope, r_unten - bottomSlope * unten_.z};
  halbierende_oben_ = {-1 / bottomSlope, r_oben + oben_.z / bottomSlope};
}

double Kegelstumpf::RadiusInHoehe(double z) const {
  return z < unten_.z || z > oben_.z ? 0 : unten_.r + (z - unten_.z) * steigung_;
}

double Kegelstumpf::Reichweite(Profilpunkt direction) const {
  return std::max(direction.Dot(unten_), direction.Dot(oben_));
}

double Kegelstumpf::FlacherRadius(double z) const {
  if (z >= oben_.z) return oben_.r;
  if (z <= unten_.z) return unten_.r;
  return std::max(0.0, (z < z_mitte_ ? halbierende_unten_ : halbierende_oben_).GetRadius(z));
}

Profillage Kegelstumpf::LageAufHalbierender(Profilpunkt point, bool isTop) const {
  const double depth = isTop ? point.z - oben_.z : unten_.z - point.z;
  return {std::min(depth, 0.0), point, mantelnormale_, isTop ? kAufwaerts : kAbwaerts};
}

Profillage Kegelstumpf::LageVonAussen(Profilpunkt point, double outside) const {
  const double along = mantelrichtung_.Dot(point - unten_);
  if (outside > 0 && along >= 0 && along <= mantellaenge_) {
    return {outside, point - mantelnormale_ * outside, mantelnormale_, mantelnormale_};
  }
  const bool isTop = outside > 0 ? along > 0 : point.z > oben_.z;
  return isTop ? LageZurFlaeche(point, oben_, kAufwaerts) : LageZurFlaeche(point, unten_, kAbwaerts);
}

Profillage Kegelstumpf::Lage(Profilpunkt point) const {
  const double outside = mantelnormale_.Dot(point - unten_);
  if (outside > 0 || point.z > oben_.z || point.z < unten_.z) {
    const Profillage lage = LageVonAussen(point, outside);
    if (lage.abstand > kLaenge) return lage;
  }
  const double overBottom = halbierende_unten_.GetDistance(point);
  const double overTop = halbierende_oben_.GetDistance(point);
  if (overBottom > kLaenge && overTop > kLaenge) {
    return {std::min(outside, 0.0), point, mantelnormale_, mantelnormale_};
  }
  if (std::abs(point.z - z_mitte_) < kLaenge) return {-hoehe_ / 2, point, kAufwaerts, kAbwaerts};
  const bool isTop = point.z > z_mitte_;
  Profillage lage = LageAufHalbierender(point, isTop);
  if ((isTop ? overTop : overBottom) < -kLaenge) lage.normale = lage.normale2;
  return lage;
}

Werkzeug::Tiefpunkt Kegelstumpf::Tiefster(const Profilkurve& curve) const {
  const auto answer = [&](double z) -> Tiefpunkt { return {z, Lage({z, radiusOnEllipse(curve, z)})}; };

  // The side is nearest where the curve runs parallel to it. A curve steeper than the side everywhere goes
  // past it to the wider end.
  bool isTop = steigung_ > 0, isInside = false;
  const double steeper = curve.k - steigung_ * steigung_;
  if (steigung_ == 0 || steeper > 0) {
    const double z =
        steigung_ == 0 ? curve.z0 : curve.z0 + steigung_ * curve.r0 / std::sqrt(curve.k * steeper);
    const Profilpunkt parallel{z, radiusOnEllipse(curve, z)};
    const double along = mantelrichtung_.Dot(parallel - unten_);
    if (mantelnormale_.Dot(parallel - unten_) >= 0) {
      if (along >= 0 && along <= mantellaenge_) return answer(z);
      isTop = along > 0;
    } else {
      isInside = z >= unten_.z && z <= oben_.z;
      if (isInside && halbierende_unten_.GetDistance(parallel) >= -kLaenge &&
          halbierende_oben_.GetDistance(parallel) >= -kLaenge) {
        return answer(z);
      }
      isTop = z > z_mitte_;
    }
  }

  const Profilpunkt rim = isTop ? oben_ : unten_;
  if (!isInside && radiusOnEllipse(curve, rim.z) > rim.r) return answer(contactDebugSolve(rim, curve));
  const double atMiddle = radiusOnEllipse(curve, z_mitte_);
  if (atMiddle < halbierende_unten_.GetRadius(z_mitte_) + kLaenge) return answer(z_mitte_);

  const Halbierende& border = isTop ? halbierende_oben_ : halbierende_unten_;
  double heights[2];
  const int count = profileLineIntersect(curve, border.slope, border.intercept, heights);
  if (count == 0) throw WerkzeugFehler();
  const double z = isTop ? heights[0] : heights[count - 1];
  return {z, LageAufHalbierender({z, std::max(0.0, border.GetRadius(z))}, isTop)};
}

Zylinder_flach::Zylinder_flach(double hoehe, double radius, double z_unten)
    : Kegelstumpf(hoehe, radius, radius, z_unten) {
  require(hoehe <= 2 * radius);
}
Zylinder_hoch::Zylinder_hoch(double hoehe, double radius, double z_unten)
    : Kegelstumpf(hoehe, radius, radius, z_unten) {
  require(hoehe > 2 * radius);
}
Konus_links_flach::Konus_links_flach(double hoehe, double r_unten, double r_oben, double z_unten)
    : Kegelstumpf(hoehe, r_unten, r_oben, z_unten) {
  require(r_unten < r_oben && !IsHoch());
}
Konus_links_hoch::Konus_links_hoch(double hoehe, double r_unten, double r_oben, double z_unten)
    : Kegelstumpf(hoehe, r_unten, r_oben, z_unten) {
  require(r_unten < r_oben && IsHoch());
}
Konus_rechts_flach::Konus_rechts_flach(double hoehe, double r_unten, double r_oben, double z_unten)
    : Kegelstumpf(hoehe, r_unten, r_oben, z_unten) {
  require(r_unten > r_oben && !IsHoch());
}
Konus_rechts_hoch::Konus_rechts_hoch(double hoehe, double r_unten, double r_oben, double z_unten)
    : Kegelstumpf(hoehe, r_unten, r_oben, z_unten) {
  require(r_unten > r_oben && IsHoch());
}

}  // namespace prof
