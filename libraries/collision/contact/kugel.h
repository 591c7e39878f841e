// The ball as a tool element.
#pragma once

#include "collision/contact/werkzeug.h"

namespace prof {

class KR_EXPORT Kugel : public Werkzeug {
 public:
  // The lowest point lies at the height z_unten. A radius below 1e-9 raises WerkzeugFehler.
  Kugel(double radius, double z_unten);

  double RadiusInHoehe(double z) const override;
  Profilpunkt Stuetzpunkt(Profilpunkt direction) const override;

 protected:
  Profillage Lage(Profilpunkt point) const override;
  Tiefpunkt Tiefster(const Profilkurve& curve) const override;

 private:
  double radius_, z_mitte_;
};

}  // namespace prof
