/*
 * Builds a barrel from an arc and two flat faces, in profile points that hold height first, then
 * radius. One constructor takes the rims and derives the arc's centre, the other takes the centre
 * and cuts the rims from the circle. Both pass through makeBody, which turns the whole circle into
 * a solid, Torus or Spindel by the side of the axis its centre lies on, and end in the private
 * constructor, which hands solid, rims and enclosing radius to Werkzeugscheibe.
 */
#include "collision/contact/asytonne.h"

#include <algorithm>

#include "collision/contact/fehler.h"
#include "collision/contact/torus.h"

namespace prof {

namespace {

// A circle turned about an axis that cuts off more than half of it: pointed at both ends.
class Spindel final : public Werkzeug {
 public:
  Spindel(Profilpunkt centre, double radius)
      : Werkzeug(std::abs(centre.z) + radius, centre.z),
        centre_(centre),
        radius_(radius),
        spitze_(std::sqrt((radius - centre.r) * (radius + centre.r))) {}

  double RadiusInHoehe(double z) const override {
    const double height = std::abs(z - centre_.z);
    // With the centre at radius -3 and a circle of 5 the tips lie 4 from the middle; at height 3
    // the radius is -3 + 4 = 1.
    return height >= spitze_ ? 0 : centre_.r + std::sqrt((radius_ - height) * (radius_ + height));
  }
  Profilpunkt Stuetzpunkt(Profilpunkt direction) const override {
    const Profilpunkt farthest = centre_ + direction * (radius_ / direction.Length());
    // The circle's farthest point may lie across the axis, where the solid has none; a tip is then
    // the farthest.
    return farthest.r > 0 ? farthest : GetSpitze(direction.z > 0);
  }

 protected:
  Profillage Lage(Profilpunkt point) const override {
    const Profilpunkt fromCentre = point - centre_;
    const double length = fromCentre.Length();
    const Profilpunkt normal = fromCentre * (1 / length), nearest = centre_ + normal * radius_;
    // Inside, the distance is negative and the point itself stands for the nearest one.
    if (length <= radius_) return {length - radius_, point, normal, normal};
    if (nearest.r >= 0) return {length - radius_, nearest, normal, normal};
    // For centre {0, -3}, radius 5 and point {8, 0} the circle's nearest point is across the axis,
    // so the tip {4, 0} counts, at distance 4.
    const Profilpunkt tip = GetSpitze(point.z > centre_.z), fromTip = point - tip;
    const Profilpunkt away = fromTip * (1 / fromTip.Length());
    return {fromTip.Length(), tip, away, away};
  }
  Tiefpunkt Tiefster(const Profilkurve& curve) const override {
    double height = GetNearest(curve);
    const Profillage lage = Lage(curve.GetPoint(height));
    // The point nearest to the centre is final only if it touches or faces the arc. If it faces a
    // tip, the search is repeated from that tip.
    if (lage.abstand <= 0 || lage.punkt.r > 0) return {height, lage};
    height = contactDebugSolve(lage.punkt, curve);
    return {height, Lage(curve.GetPoint(height))};
  }

 private:
  Profilpunkt GetSpitze(bool isTop) const { return {centre_.z + (isTop ? spitze_ : -spitze_), 0}; }

  // The curve point nearest to the centre, which lies beyond the axis.
  double GetNearest(const Profilkurve& curve) const {
    const double height = contactDebugSolve(centre_, curve);
    if (curve.r0 >= kLaenge) return height;
    // Both arms of a line through the axis may rise from there, seen from the centre.
    const double atCentre = curve.GetHeight(centre_.z);
    return std::clamp(height, std::min(atCentre, curve.h0), std::max(atCentre, curve.h0));
  }

  Profilpunkt centre_;
  double radius_, spitze_;
};

detail_::Tonnenkoerper makeBody(Profilpunkt centre, double radius) {
  // Written as a negated condition so that NaN fails too. The circle must reach past the axis,
  // which also keeps the root for Spindel's tips real.
  if (!(radius >= kLaenge && radius > -centre.r)) throw WerkzeugFehler();
  if (centre.r < 0) return {centre, std::make_unique<Spindel>(centre, radius)};
  return {centre, std::make_unique<Torus>(centre.r, radius, centre.z - radius)};
}

// The point of the circle's outer side at a height, or the tip nearest to it.
Profilpunkt getSchnitt(Profilpunkt centre, double radius, double z) {
  const double inner = std::min(0.0, centre.r), tip = std::sqrt((radius - inner) * (radius + inner));
  const double height = std::clamp(z - centre.z, -tip, tip);
  const double r = centre.r + std::sqrt((radius - height) * (radius + height));
  // At a tip the radius is set directly, as the root may leave a rounding error.
  return {centre.z + height, std::abs(height) < tip ? std::max(0.0, r) : std::max(0.0, centre.r)};
}

// The farthest point from the frame's origin lies on the arc or on a rim.
double getHuellradius(Profilpunkt centre, Profilpunkt bottom, Profilpunkt top, double radius) {
  const double length = centre.Length();
  // A centre in the origin has all of the circle equally far away; the substitute on the axis
  // fails the test below, and the rims give the radius.
  const Profilpunkt farthest = length > 0 ? centre * (1 + radius / length) : Profilpunkt{radius, 0};
  const bool isOnArc = farthest.r > 0 && farthest.z >= bottom.z && farthest.z <= top.z;
  return isOnArc ? length + radius : std::max(bottom.Length(), top.Length());
}

}  // namespace

Profilpunkt getTonnenzentrum(Profilpunkt bottom, Profilpunkt top, double profilradius) {
  const Profilpunkt chord = top - bottom;
  const double half = chord.Length() / 2;
  const bool isPossible =
      chord.z >= kLaenge && bottom.r >= kLaenge && top.r >= kLaenge && half <= profilradius;
  if (!isPossible) throw WerkzeugFehler();
  const double toCentre = std::sqrt((profilradius - half) * (profilradius + half));
  // The chord turned by a right angle points towards the axis, since chord.z is positive. Rims {0,
  // 4} and {6, 4} with radius 5 give half = 3, toCentre = 4 and the centre {3, 0}.
  const Profilpunkt centre = (bottom + top) * 0.5 + Profilpunkt{chord.r, -chord.z} * (toCentre / (2 * half));
  const bool bulges = centre.z >= bottom.z - kLaenge && centre.z <= top.z + kLaenge &&
                      centre.r <= std::min(bottom.r, top.r) + kLaenge;
  if (!bulges) throw WerkzeugFehler();
  return centre;
}

AsyTonne::AsyTonne(double r_unten, double r_oben, double hoehe, double profilradius, double z_unten)
    : AsyTonne(makeBody(getTonnenzentrum({z_unten, r_unten}, {z_unten + hoehe, r_oben}, profilradius),
                        profilradius),
               {z_unten, r_unten}, {z_unten + hoehe, r_oben}, profilradius) {}

AsyTonne::AsyTonne(Profilpunkt zentrum, double profilradius, double z_unten, double z_oben)
    : AsyTonne(makeBody(zentrum, profilradius), getSchnitt(zentrum, profilradius, z_unten),
               getSchnitt(zentrum, profilradius, z_oben), profilradius) {}

// Tonnenkoerper must stay the first base: koerper and zentrum have to exist before Werkzeugscheibe
// is built from them, and are destroyed after it.
AsyTonne::AsyTonne(detail_::Tonnenkoerper body, Profilpunkt bottom, Profilpunkt top, double profilradius)
    : Tonnenkoerper(std::move(body)),
      Werkzeugscheibe(*koerper, bottom, top, getHuellradius(zentrum, bottom, top, profilradius)) {}

}  // namespace prof
