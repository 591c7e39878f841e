// Lenses: two arches of the same radius that meet in a sharp rim halfway up.
#pragma once

#include "collision/contact/werkzeug_irreg.h"

namespace prof {

// With a flat middle, from whose edge the arches fall without a bend.
class KR_EXPORT Linse_flach : public Werkzeug_irreg {
 public:
  // The width is the rim's diameter, z_unten the height of the lowest point. A height below 1e-9, a negative
  // flat radius and arches of more than a quarter circle raise WerkzeugFehler.
  Linse_flach(double hoehe, double breite, double flachradius, double z_unten);

  double RadiusInHoehe(double z) const override;
  Profilpunkt Stuetzpunkt(Profilpunkt direction) const override;

 protected:
  Profillage Lage(Profilpunkt point) const override;
  Tiefpunkt Tiefster(const Profilkurve& curve) const override;

 private:
  // The centre of the circle on which the upper or the lower arch lies.
  Profilpunkt GetZentrum(bool isTop) const { return {rand_.z - (isTop ? versatz_ : -versatz_), oben_.r}; }
  // Whether the direction leads out of the rim, between the normals that the two arches have there.
  bool IsVomRand(Profilpunkt direction) const {
    return std::abs(direction.z) * (rand_.r - oben_.r) <= versatz_ * direction.r;
  }

  Profilpunkt rand_;
  double versatz_, kugelradius_;  // the distance of the circles' centres from the rim's height; their radius
};

class KR_EXPORT Linse : public Linse_flach {
 public:
  Linse(double hoehe, double breite, double z_unten) : Linse_flach(hoehe, breite, 0, z_unten) {}
};

}  // namespace prof
