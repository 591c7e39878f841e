#include "collision/primitives/krcreateelement.h"

#include <cmath>

#include "collision/contact/asytonne.h"
#include "collision/contact/kegelstumpf.h"

namespace cc {

namespace {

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
  const bool isTall = height > 2 * std::sqrt(lowerRadius * upperRadius);
  if (lowerRadius < upperRadius) {
    return isTall ? Make<prof::Konus_links_hoch>(height, lowerRadius, upperRadius, z)
                  : Make<prof::Konus_links_flach>(height, lowerRadius, upperRadius, z);
  }
  return isTall ? Make<prof::Konus_rechts_hoch>(height, lowerRadius, upperRadius, z)
                : Make<prof::Konus_rechts_flach>(height, lowerRadius, upperRadius, z);
}

krElement CreateBarrelElement(double lowerRadius, double upperRadius, double height, double arcRadius,
                              double z) {
  const double half = std::hypot(height, upperRadius - lowerRadius) / 2;
  const double bulge = arcRadius - std::sqrt((arcRadius - half) * (arcRadius + half));
  if (bulge / arcRadius < 1e-9) return CreateConeElement(height, lowerRadius, upperRadius, z);
  return Make<prof::AsyTonne>(lowerRadius, upperRadius, height, arcRadius, z);
}

}  // namespace cc
