// The tool element with a flat tip and a rounded rim: all points no farther than the tube radius from a disc
// of the ring radius across the axis. It has no hole.
#pragma once

#include "collision/contact/werkzeug_irreg.h"

namespace prof {

class KR_EXPORT Torus : public Werkzeug_irreg {
 public:
  // z_unten is the height of the lower face. A tube radius below 1e-9 or a negative ring radius raises
  // WerkzeugFehler.
  Torus(double ringradius, double rohrradius, double z_unten);

  double RadiusInHoehe(double z) const override;
  Profilpunkt Stuetzpunkt(Profilpunkt direction) const override;

 protected:
  // Takes any radii.
  Torus(Profilpunkt ring, double rohrradius);

  Profillage Lage(Profilpunkt point) const override;
  Tiefpunkt Tiefster(const Profilkurve& curve) const override;

 private:
  Profilpunkt ring_;  // the rim of the disc
  double rohrradius_;
};

}  // namespace prof
