/*
 * Measures cylinders and truncated cones in their profile, where a point is just a height and a
 * radius. A point outside is nearest to the side or to a face; inside, the two halving lines from
 * the rims decide between these. For a whole curve the deepest point is sought in turn where it
 * runs parallel to the side, at a rim, at half the height and on a halving line; each step relies
 * on the earlier ones having failed. The concrete classes add only a check of their proportions.
 */
#include "collision/contact/kegelstumpf.h"

#include <algorithm>

#include "collision/contact/fehler.h"

namespace prof {

namespace {

void require(bool isFitting) {
  if (!isFitting) throw WerkzeugFehler();
}

// Halves the corner between the lower face and the side.
double getBottomSlope(double sideSlope) {
  // With s = sqrt(1 + k^2), s - k and s + k are reciprocals; the sum keeps its digits.
  const double steep = std::sqrt(1 + sideSlope * sideSlope) + std::abs(sideSlope);
  // For a side slope of 0.75 the root is 1.25 and steep is 2, so the line falls by 0.5 per unit of
  // height. A cylinder gives -1, which is 45 degrees. The line at the top is perpendicular to this
  // one, hence the negative reciprocal in the constructor.
  return sideSlope > 0 ? -1 / steep : -steep;
}

}  // namespace

Kegelstumpf::Kegelstumpf(double hoehe, double r_unten, double r_oben, double z_unten)
    : Werkzeug_irreg(std::max(std::hypot(r_unten, z_unten), std::hypot(r_oben, z_unten + hoehe)),
                     {z_unten, r_unten}, {z_unten + hoehe, r_oben}),
      hoehe_(hoehe),
      steigung_((r_oben - r_unten) / hoehe),
      z_mitte_(z_unten + hoehe / 2),
      mantellaenge_(std::hypot(hoehe, r_oben - r_unten)),
      mantelrichtung_(Profilpunkt{hoehe, r_oben - r_unten} * (1 / mantellaenge_)),
      mantelnormale_{-mantelrichtung_.r, mantelrichtung_.z},
      halbierende_unten_(getBottomSlope(steigung_), unten_),
      halbierende_oben_(-1 / halbierende_unten_.slope, oben_) {
  require(hoehe >= kLaenge && r_unten >= kLaenge && r_oben >= kLaenge);
}

double Kegelstumpf::RadiusInHoehe(double z) const {
  return z < unten_.z || z > oben_.z ? 0 : unten_.r + (z - unten_.z) * steigung_;
}

Profilpunkt Kegelstumpf::Stuetzpunkt(Profilpunkt direction) const {
  return direction.Dot(oben_ - unten_) > 0 ? oben_ : unten_;
}

Profillage Kegelstumpf::LageAufHalbierender(Profilpunkt point, bool isTop) const {
  // On the halving line the face and the side are equally far, so the depth below the face serves
  // for both, and both normals are handed on.
  const double depth = isTop ? point.z - oben_.z : unten_.z - point.z;
  return {std::min(depth, 0.0), point, mantelnormale_, isTop ? kAufwaerts : kAbwaerts};
}

Profillage Kegelstumpf::LageVonAussen(Profilpunkt point, double outside) const {
  const double along = mantelrichtung_.Dot(point - unten_);
  if (outside > 0 && along >= 0 && along <= mantellaenge_) {
    return {outside, point - mantelnormale_ * outside, mantelnormale_, mantelnormale_};
  }
  // Beyond the side's ends the position along it tells which end is meant. Behind the side's line
  // only the height can tell.
  const bool isTop = outside > 0 ? along > 0 : point.z > oben_.z;
  return isTop ? LageZurFlaeche(point, oben_, kAufwaerts) : LageZurFlaeche(point, unten_, kAbwaerts);
}

Profillage Kegelstumpf::Lage(Profilpunkt point) const {
  const double outside = mantelnormale_.Dot(point - unten_);
  Profillage lage;
  if (outside > 0 || point.z > oben_.z || point.z < unten_.z) {
    lage = LageVonAussen(point, outside);
    // A point within rounding of the surface goes on to the cases below, which give it a depth of
    // zero or less.
    if (lage.abstand > kLaenge) return lage;
  }
  const double overBottom = halbierende_unten_.GetDistance(point);
  const double overTop = halbierende_oben_.GetDistance(point);
  const bool isTop = point.z > z_mitte_;
  // This must come before the test for half the height, since in a tall element the side is
  // nearest even there. With height 10 and radius 3, a point at half height and radius 1 is 2
  // deep, below the side. With height 2 it falls through to the next case and is 1 deep, below
  // both faces.
  if (overBottom > kLaenge && overTop > kLaenge) {
    lage = {std::min(outside, 0.0), point, mantelnormale_, mantelnormale_};
  } else if (std::abs(point.z - z_mitte_) < kLaenge) {
    lage = {-hoehe_ / 2, point, kAufwaerts, kAbwaerts};
  } else {
    lage = LageAufHalbierender(point, isTop);
    // Further in than the halving line the face alone is nearest, so its normal replaces that of
    // the side.
    if ((isTop ? overTop : overBottom) < -kLaenge) lage.normale = lage.normale2;
  }
  return lage;
}

Werkzeug::Tiefpunkt Kegelstumpf::Tiefster(const Profilkurve& curve) const {
  const auto answer = [&](double height) -> Tiefpunkt { return {height, Lage(curve.GetPoint(height))}; };

  // The side is nearest where the curve runs parallel to it. One that nowhere leaves the axis as fast as the
  // side comes nearest at the wider end.
  bool isTop = steigung_ > 0, isInside = false;
  const double excess = curve.k - steigung_ * steigung_;
  // The slopes differ by about excess / (2 |steigung_|), so this asks whether line and side drift
  // apart by less than kLaenge over the whole height. The formula for the parallel point would
  // then divide by almost nothing.
  if (curve.r0 < kLaenge && std::abs(excess) * hoehe_ < 2 * kLaenge * std::abs(steigung_)) {
    // A line along the side: of all its points that are equally near, one that no face is nearer to.
    const double z = isTop ? std::max(z_mitte_, halbierende_oben_.GetAxisHeight())
                           : std::min(z_mitte_, halbierende_unten_.GetAxisHeight());
    const double radius = steigung_ * (z - curve.GetPoint(curve.h0).z);
    const double outside = mantelnormale_.Dot(Profilpunkt{z, radius} - unten_);
    // Outside the element the point is moved along the line until its foot on the side lies at z.
    // A negative radius means that the line runs on the other side of the axis, and the general
    // search goes on.
    if (radius >= 0) return answer(curve.GetHeight(z + mantelnormale_.z * std::max(0.0, outside)));
  }
  if (steigung_ == 0 || excess > 0) {
    // Here the slope of r = sqrt(r0^2 + k (h - h0)^2) equals that of the side. With k = 1, r0 = 4
    // and a slope of 0.6, the excess is 0.64 and the height is h0 + 2.4 / 0.8 = h0 + 3, where r =
    // 5 and the slope is 3 / 5.
    const double height =
        steigung_ == 0 ? curve.h0 : curve.h0 + steigung_ * curve.r0 / std::sqrt(curve.k * excess);
    const Profilpunkt parallel = curve.GetPoint(height);
    const double along = mantelrichtung_.Dot(parallel - unten_);
    if (mantelnormale_.Dot(parallel - unten_) >= 0) {
      if (along >= 0 && along <= mantellaenge_) return answer(height);
      isTop = along > 0;
    } else {
      isInside = parallel.z >= unten_.z && parallel.z <= oben_.z;
      if (isInside && halbierende_unten_.GetDistance(parallel) >= -kLaenge &&
          halbierende_oben_.GetDistance(parallel) >= -kLaenge) {
        return answer(height);
      }
      isTop = parallel.z > z_mitte_;
    }
  }

  const Profilpunkt rim = isTop ? oben_ : unten_;
  if (!isInside && radiusOnEllipse(curve, curve.GetHeight(rim.z)) > rim.r) {
    return answer(contactDebugSolve(rim, curve));
  }
  const double middle = curve.GetHeight(z_mitte_);
  // The two halving lines meet at half the height, so one of them is enough here. Within their
  // crossing both faces are equally near and no point can be deeper than half the height. In a
  // tall element the radius there is negative and the test fails.
  if (radiusOnEllipse(curve, middle) < halbierende_unten_.GetRadius(z_mitte_) + kLaenge)
    return answer(middle);

  const Halbierende& border = isTop ? halbierende_oben_ : halbierende_unten_;
  double heights[2];
  const int count = profileLineIntersect(curve, border.slope, border.intercept, heights);
  // The curve comes in through the face: without a crossing the element is too thin to have a depth.
  if (count == 0) return answer(curve.GetHeight(rim.z));
  // Of two crossings the one towards half the height is wanted, which holds if the heights are in
  // ascending order.
  const double height = isTop ? heights[0] : heights[count - 1];
  return {height, LageAufHalbierender(curve.GetPoint(height), isTop)};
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
  // The limit is where the halving lines meet right on the axis. Radii 2 and 8 give 2 sqrt(16) =
  // 8: at that height the lower line falls by 0.5 per unit and reaches the axis after 4, half the
  // height. Equal radii fit no cone.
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
