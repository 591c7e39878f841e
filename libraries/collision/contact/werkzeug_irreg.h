// Tool elements with a flat face at the bottom and at the top.
#pragma once

#include "collision/contact/werkzeug.h"

namespace prof {

class KR_EXPORT Werkzeug_irreg : public Werkzeug {
 public:
  // The rims of the faces.
  const Profilpunkt& GetUnten() const { return unten_; }
  const Profilpunkt& GetOben() const { return oben_; }

 protected:
  Werkzeug_irreg(double huellradius, Profilpunkt bottom, Profilpunkt top)
      : Werkzeug(huellradius, (bottom.z + top.z) / 2), unten_(bottom), oben_(top) {}

  // How a point lies to a face and its rim when these are nearest from outside.
  static Profillage LageZurFlaeche(Profilpunkt point, Profilpunkt rim, Profilpunkt faceNormal);

  static constexpr Profilpunkt kAufwaerts{1, 0}, kAbwaerts{-1, 0};
  const Profilpunkt unten_, oben_;
};

}  // namespace prof
