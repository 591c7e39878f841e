// A tool element cut off at two heights.
#pragma once

#include "collision/contact/werkzeug_irreg.h"

namespace prof {

class KR_EXPORT Werkzeugscheibe : public Werkzeug_irreg {
 public:
  // The element must outlive its slice. A height that doesn't cut it changes nothing. Heights that
  // leave nothing raise WerkzeugFehler.
  Werkzeugscheibe(const Werkzeug& element, double z_unten, double z_oben);

  double RadiusInHoehe(double z) const override;
  Profilpunkt Stuetzpunkt(Profilpunkt direction) const override;

 protected:
  // The rims lie on the element.
  Werkzeugscheibe(const Werkzeug& element, Profilpunkt bottom, Profilpunkt top, double huellradius);

  Profillage Lage(Profilpunkt point) const override;
  Tiefpunkt Tiefster(const Profilkurve& curve) const override;

 private:
  // How far a point lies below the bottom face and above the top face; minus infinity without a cut.
  double GetUnterhalb(double z) const { return unten_.r > 0 ? unten_.z - z : -HUGE_VAL; }
  double GetOberhalb(double z) const { return oben_.r > 0 ? z - oben_.z : -HUGE_VAL; }
  Tiefpunkt TiefsterAmRand(const Profilkurve& curve, bool isTop) const;

  const Werkzeug& element_;
};

}  // namespace prof
