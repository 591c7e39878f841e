/*
 * Reduces questions about points, lines and planes in space to the half-plane through the tool's
 * axis, where a place is a height and a radius. A point becomes one profile point for Lage; a
 * slanted line or a plane becomes a curve of radius over height, on which Tiefster finds the
 * closest place. Both come from the derived element, and toSpace turns their answer back with a
 * Halbebene. testCorner and testEdge use the same half-plane to tell whether the answer holds for
 * the adjoining mesh piece.
 */
#include "collision/contact/werkzeug.h"

#include <algorithm>

#include "collision/contact/fehler.h"

namespace prof {

namespace {

// The half-plane through the axis and a point, and the way back into space.
class Halbebene {
 public:
  explicit Halbebene(const Vektor& p) : radius_(vecLen2(p)) {
    // On the axis there is no outward direction: the division is skipped and the default one
    // stands in.
    if (!IsAxis()) outward_ = {p.x / radius_, p.y / radius_, 0};
  }
  bool IsAxis() const { return radius_ < kLaenge; }
  double GetRadius() const { return radius_; }
  Profilpunkt FromSpace(const Vektor& v) const { return {v.z, vecDot2(outward_, v)}; }
  Vektor ToSpace(Profilpunkt p) const { return {outward_.x * p.r, outward_.y * p.r, p.z}; }

 private:
  double radius_;
  Vektor outward_{0, 1, 0};
};

// On the axis a normal that leans outward stands for a whole ring of them. Together with the normal of a
// face on the other side the ring holds every direction: nothing is deeper there.
bool isRing(const Profillage& lage) {
  return std::max(lage.normale.r, lage.normale2.r) > kSeite;
}
bool isDeepest(const Profillage& lage) {
  return lage.normale != lage.normale2 && lage.normale.z * lage.normale2.z <= 0;
}

Kontakt toSpace(const Profillage& lage, const Halbebene& plane) {
  const bool isUnique = lage.normale == lage.normale2 && !(plane.IsAxis() && isRing(lage));
  return {lage.abstand, isUnique ? plane.ToSpace(lage.normale) : Vektor(), plane.ToSpace(lage.punkt)};
}

Seitentest testCorner(const Profillage& lage, const Halbebene& plane, const Vektor& arriving,
                      const Vektor& leaving) {
  // On the axis the half-plane's direction is arbitrary, so the edges are tested in space against
  // the whole cone of normals.
  if (plane.IsAxis() && isRing(lage)) {
    return isDeepest(lage) ? Seitentest() : coneSideTest(lage.normale, arriving, leaving);
  }
  return heightSideTest(lage.normale, lage.normale2, plane.FromSpace(arriving), plane.FromSpace(leaving));
}

bool testEdge(const Profillage& lage, const Halbebene& plane, const Vektor& edge, const Vektor& inward) {
  if (plane.IsAxis() && isRing(lage)) return isDeepest(lage) || slopeSideTest(lage.normale, edge, inward);
  return sideAgainstAxis(lage.normale, lage.normale2, plane.FromSpace(edge.Normalized()),
                         plane.FromSpace(inward));
}

}  // namespace

Werkzeug::Werkzeug(double huellradius, double middleHeight)
    : huellradius_(huellradius), middleHeight_(middleHeight) {
  if (!std::isfinite(huellradius)) throw WerkzeugFehler();
}

Kontakt Werkzeug::AbstandPunkt(const Vektor& point) const {
  const Halbebene plane(point);
  return toSpace(Lage({point.z, plane.GetRadius()}), plane);
}

Werkzeug::Punktkontakt Werkzeug::AbstandPunkt(const Vektor& point, const Vektor& arriving,
                                              const Vektor& leaving) const {
  const Halbebene plane(point);
  const Profillage lage = Lage({point.z, plane.GetRadius()});
  return {toSpace(lage, plane), testCorner(lage, plane, arriving, leaving)};
}

Werkzeug::Linienkontakt Werkzeug::AbstandGerade(const Vektor& point, const Vektor& direction,
                                                const Vektor& inward) const {
  const auto answer = [&](const Vektor& nearest, const Profillage& lage) -> Linienkontakt {
    const Halbebene plane(nearest);
    return {toSpace(lage, plane), testEdge(lage, plane, direction, inward)};
  };
  const double planLength = vecLen2(direction), length = direction.Length();
  // The limits are relative to the length, so the direction may have any length but zero.
  if (planLength < 1e-12 * length) {
    const Tiefpunkt lowest = Tiefster({0, middleHeight_, vecLen2(point)});
    return answer({point.x, point.y, lowest.height}, lowest.lage);
  }
  // The parameter at which the line passes closest to the axis: point (4, 3) and direction (-2, 0)
  // give 8 / 4 = 2, the place (0, 3).
  const double foot = -vecDot2(point, direction) / (planLength * planLength);
  if (std::abs(direction.z) < 1e-12 * length) {
    // At one height a smaller radius is never farther from a convex solid of revolution, so the
    // place nearest to the axis decides.
    const Vektor nearest = point + direction * std::clamp(foot, 0.0, 1.0);
    return answer(nearest, Lage({nearest.z, vecLen2(nearest)}));
  }
  const Vektor nearestToAxis = point + direction * foot;
  const double slope = planLength / direction.z;
  const Profilkurve curve(slope * slope, nearestToAxis.z, vecLen2(nearestToAxis));
  const Tiefpunkt lowest = Tiefster(curve);
  // From the end of the calculation that keeps the digits.
  const Vektor& start = curve.k > 1 ? nearestToAxis : point;
  return answer(start + direction * ((lowest.height - curve.GetHeight(start.z)) / direction.z), lowest.lage);
}

Kontakt Werkzeug::AbstandEbene(const Vektor& point, const Vektor& normal) const {
  Kontakt kontakt;
  const double planLength = vecLen2(normal);
  if (planLength < 1e-12) {
    kontakt = toSpace(Lage({point.z, 0}), Halbebene({}));
  } else {
    // The line of steepest descent crosses the axis: its radius along the normal is linear in the height.
    const double slope = -normal.z / planLength;
    const double atMiddle = (normal.Dot(point) - normal.z * middleHeight_) / planLength;
    const bool isParallel = std::abs(slope) < 1e-12;
    // The middle value is the height where the radius crosses zero: normal (0.6, 0, 0.8), point
    // (5, 0, 0) and middle height 0 give slope -4/3, atMiddle 5 and 0 + 5 * 3/4 = 3.75.
    const Profilkurve curve(isParallel ? 0 : slope * slope,
                            isParallel ? middleHeight_ : middleHeight_ - atMiddle / slope,
                            isParallel ? std::abs(atMiddle) : 0);
    const Tiefpunkt lowest = Tiefster(curve);
    const double radius = isParallel ? atMiddle : slope * (lowest.height - curve.h0);
    // A negative radius lies on the far side of the axis from the normal, so the half-plane turns
    // round.
    kontakt = toSpace(lowest.lage, Halbebene(radius < 0 ? -normal : normal));
  }
  // The plane's own normal replaces the found one, which only decides the sign while the bodies
  // are apart.
  kontakt.normale = kontakt.abstand > 0 && kontakt.normale.Dot(normal) < 0 ? -normal : normal;
  return kontakt;
}

}  // namespace prof
