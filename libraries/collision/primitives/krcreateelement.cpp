/*
 * Chooses the element class for a straight or an arched side from its height and radii. Nearly
 * equal radii make a cylinder, others a cone that widens upwards or downwards, each in a tall and
 * a flat form. An arched side becomes a barrel, unless it is so short for its radius that it goes
 * on as a cone.
 */
#include "collision/primitives/krcreateelement.h"

#include <algorithm>
#include <cmath>

#include "collision/contact/asytonne.h"
#include "collision/contact/kegelstumpf.h"

namespace cc {

namespace {

// Returns the pointer to the base, so that both branches of a conditional have the same type.
template <class Element, class... Values>
krElement Make(Values... values) {
  return misc::MakeAutoPointer<Element>(values...);
}

}  // namespace

krElement CreateConeElement(double height, double lowerRadius, double upperRadius, double z) {
  if (std::abs(lowerRadius - upperRadius) < prof::kLaenge) {
    return 2 * lowerRadius >= height ? Make<prof::Zylinder_flach>(height, lowerRadius, z)
                                     : Make<prof::Zylinder_hoch>(height, lowerRadius, z);
  }
  // For equal radii this limit would be the diameter, as with the cylinder; radii 4 and 9 give 12.
  const bool isTall = height > 2 * std::sqrt(lowerRadius * upperRadius);
  if (lowerRadius < upperRadius) {
    return isTall ? Make<prof::Konus_links_hoch>(height, lowerRadius, upperRadius, z)
                  : Make<prof::Konus_links_flach>(height, lowerRadius, upperRadius, z);
  }
  return isTall ? Make<prof::Konus_rechts_hoch>(height, lowerRadius, upperRadius, z)
                : Make<prof::Konus_rechts_flach>(height, lowerRadius, upperRadius, z);
}

krElement CreateBarrelElement(const krCollArc& arc, const krCollCut& range) {
  const double bottom = arc.GetRadiusAt(range.lower), top = arc.GetRadiusAt(range.upper);
  // For an arc of radius 1000 the limit below is half a chord of about 0.045, from which the arc
  // departs by about 1e-6.
  const double half = std::hypot(range.upper - range.lower, top - bottom) / 2;
  // A chord that lies so near to its arc has the centre too far away to count from there.
  if (half * half < 2e-9 * arc.radius * arc.radius) {
    // An arc that ends on the axis has radius 0 there, which CreateConeElement would refuse.
    const auto floor = [](double length) { return std::max(length, prof::kLaenge); };
    return CreateConeElement(floor(range.upper - range.lower), floor(bottom), floor(top), range.lower);
  }
  return misc::MakeAutoPointer<prof::AsyTonne>(prof::Profilpunkt{arc.centreHeight, arc.centreRadius},
                                               arc.radius, range.lower, range.upper);
}

}  // namespace cc
