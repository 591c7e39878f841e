#include "collision/contact/werkzeug.h"

#include <algorithm>

namespace prof {

namespace {

// The half-plane through the axis and a point, and the way back into space.
class Halbebene {
 public:
  explicit Halbebene(const Vektor& p) : radius_(vecLen2(p)) {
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
  const double planLength = vecLen2(direction);
  if (planLength < 1e-10 * direction.Length()) {
    const Tiefpunkt lowest = Tiefster({0, middleHeight_, vecLen2(point)});
    return answer({point.x, point.y, lowest.z}, lowest.lage);
  }
  const double foot = -vecDot2(point, direction) / (planLength * planLength);
  const Vektor nearestToAxis = point + direction * foot;
  const double radius = vecLen2(nearestToAxis);
  const double k = planLength * planLength / (direction.z * direction.z);
  if (k <= 1e12) {
    const Tiefpunkt lowest = Tiefster({k, nearestToAxis.z, radius});
    return answer(point + direction * ((lowest.z - point.z) / direction.z), lowest.lage);
  }

  // Nearly perpendicular to the axis: the distance falls all the way across a flat face, but slowly.
  Vektor nearest;
  Profillage lage{};
  const auto tryAt = [&](double t, bool isFirst) {
    const Vektor p = point + direction * std::clamp(t, 0.0, 1.0);
    const Profillage there = Lage({p.z, vecLen2(p)});
    if (!isFirst && there.abstand > lage.abstand - kLaenge) return;
    nearest = p;
    lage = there;
  };
  tryAt(foot, true);
  if (direction.z != 0) {
    for (const double side : {-1.0, 1.0}) {
      double t = foot;
      // The face's border depends a little on the height at which the line reaches it.
      for (int round = 0; round < 2; ++round) {
        const double flat = FlacherRadius(point.z + t * direction.z);
        t = foot + side * std::sqrt(std::max(0.0, flat * flat - radius * radius)) / planLength;
      }
      tryAt(t, false);
    }
  }
  return answer(nearest, lage);
}

Kontakt Werkzeug::AbstandEbene(const Vektor& point, const Vektor& normal) const {
  Kontakt kontakt;
  const double planLength = vecLen2(normal);
  if (planLength < kLaenge) {
    kontakt = toSpace(Lage({point.z, 0}), Halbebene({}));
  } else {
    // The line of steepest descent crosses the axis: its radius along the normal is linear in the height.
    const double slope = -normal.z / planLength;
    const double atMiddle = (normal.Dot(point) - normal.z * middleHeight_) / planLength;
    const Tiefpunkt lowest = std::abs(slope) < kLaenge
                                 ? Tiefster({0, middleHeight_, std::abs(atMiddle)})
                                 : Tiefster({slope * slope, middleHeight_ - atMiddle / slope, 0});
    const double radius = atMiddle + slope * (lowest.z - middleHeight_);
    kontakt = toSpace(lowest.lage, Halbebene(radius < 0 ? -normal : normal));
  }
  kontakt.normale = kontakt.abstand > 0 && kontakt.normale.Dot(normal) < 0 ? -normal : normal;
  return kontakt;
}

double Werkzeug::FlacherRadius(double) const {
  return 0;
}

}  // namespace prof
