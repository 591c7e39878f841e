#include "collision/contact/werkzeugscheibe.h"

#include <algorithm>

#include "collision/contact/fehler.h"
#include "collision/contact/solvers.h"

namespace prof {

namespace {

Profilpunkt Schnitt(const Werkzeug& element, double z) {
  return {z, element.RadiusInHoehe(z)};
}

}  // namespace

Werkzeugscheibe::Werkzeugscheibe(const Werkzeug& element, double z_unten, double z_oben)
    : Werkzeugscheibe(element, Schnitt(element, std::max(z_unten, -element.Reichweite({-1, 0}))),
                      Schnitt(element, std::min(z_oben, element.Reichweite({1, 0}))),
                      element.GetHuellradius()) {}

Werkzeugscheibe::Werkzeugscheibe(const Werkzeug& element, Profilpunkt bottom, Profilpunkt top,
                                 double huellradius)
    : Werkzeug_irreg(huellradius, bottom, top), element_(element) {
  if (!(bottom.z < top.z)) throw WerkzeugFehler();
}

double Werkzeugscheibe::RadiusInHoehe(double z) const {
  return z < unten_.z || z > oben_.z ? 0 : element_.RadiusInHoehe(z);
}

Profilpunkt Werkzeugscheibe::Stuetzpunkt(Profilpunkt direction) const {
  const Profilpunkt farthest = element_.Stuetzpunkt(direction);
  // From there towards the cut a convex body only recedes.
  return farthest.z < unten_.z ? unten_ : farthest.z > oben_.z ? oben_ : farthest;
}

// The nearest point of a convex body that is cut off lies on the cut, if that of the whole body does not lie
// on this side of it.
Profillage Werkzeugscheibe::Lage(Profilpunkt point) const {
  const Profillage whole = GetLage(element_, point);
  const double below = GetUnterhalb(point.z), above = GetOberhalb(point.z);
  const double nearestZ = whole.abstand > 0 ? whole.punkt.z : point.z;
  if (GetUnterhalb(nearestZ) > 0) return LageZurFlaeche(point, unten_, kAbwaerts);
  if (GetOberhalb(nearestZ) > 0) return LageZurFlaeche(point, oben_, kAufwaerts);
  if (whole.abstand > 0) return whole;

  const double depth = std::max({whole.abstand, below, above});
  const bool isSide = whole.abstand >= depth - kLaenge, isBottom = below >= depth - kLaenge;
  const bool isTop = above >= depth - kLaenge;
  Profillage lage{depth, point, isSide ? whole.normale : isBottom ? kAbwaerts : kAufwaerts, {}};
  lage.normale2 = isTop ? kAufwaerts : isBottom ? kAbwaerts : whole.normale2;
  return lage;
}

Werkzeug::Tiefpunkt Werkzeugscheibe::TiefsterAmRand(const Profilkurve& curve, bool isTop) const {
  const Profilpunkt rim = isTop ? oben_ : unten_;
  const double atFace = curve.GetHeight(rim.z);
  const double height = radiusOnEllipse(curve, atFace) <= rim.r ? atFace : contactDebugSolve(rim, curve);
  return {height, LageZurFlaeche(curve.GetPoint(height), rim, isTop ? kAufwaerts : kAbwaerts)};
}

Werkzeug::Tiefpunkt Werkzeugscheibe::Tiefster(const Profilkurve& curve) const {
  const Tiefpunkt whole = GetTiefster(element_, curve);
  const double z = whole.lage.abstand > 0 ? whole.lage.punkt.z : curve.GetPoint(whole.height).z;
  const double below = GetUnterhalb(z), above = GetOberhalb(z);
  if (whole.lage.abstand > 0) {
    return below > 0 || above > 0 ? TiefsterAmRand(curve, above > 0) : whole;
  }
  if (std::max(below, above) <= whole.lage.abstand) return whole;

  // Away from the nearer face the curve gets deeper below it, until it comes as near to the element's own
  // boundary or to the other face.
  const bool isTop = above > below;
  const auto excess = [&](double height) {
    const Profilpunkt p = curve.GetPoint(height);
    return GetLage(element_, p).abstand - (isTop ? GetOberhalb(p.z) : GetUnterhalb(p.z));
  };
  const bool isCutTwice = unten_.r > 0 && oben_.r > 0;
  const double farZ = isCutTwice ? (unten_.z + oben_.z) / 2 : isTop ? unten_.z : oben_.z;
  double height = curve.GetHeight(farZ);
  const double atFar = excess(height);
  if (!(atFar > 0)) return {height, Lage(curve.GetPoint(height))};
  // Where the curve is flat, little height is much radius.
  const double tolerance = 1e-12 / std::sqrt(1 + curve.k);
  height = pegasus(excess, whole.height, excess(whole.height), height, atFar, tolerance, 1e-13);
  const Profilpunkt p = curve.GetPoint(height);
  const double depth = isTop ? GetOberhalb(p.z) : GetUnterhalb(p.z);
  if (depth > kLaenge) return TiefsterAmRand(curve, isTop);
  const Profilpunkt side = GetLage(element_, p).normale;
  return {height, {std::min(depth, 0.0), p, side, isTop ? kAufwaerts : kAbwaerts}};
}

}  // namespace prof
