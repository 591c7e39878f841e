// The barrel: its side is an arc that bulges outwards, its faces are flat and may differ in size.
#pragma once

#include <memory>

#include "collision/contact/werkzeugscheibe.h"

namespace prof {

namespace detail_ {

// The solid that the whole circle of the side encloses when it is turned about the axis.
struct Tonnenkoerper {
  Profilpunkt zentrum;  // of the arc, perhaps beyond the axis
  std::unique_ptr<const Werkzeug> koerper;
};

}  // namespace detail_

class KR_EXPORT AsyTonne : private detail_::Tonnenkoerper, public Werkzeugscheibe {
 public:
  // Lengths below 1e-9, an arc too small for its ends and one whose centre does not lie between the faces and
  // inside of both rims raise WerkzeugFehler.
  AsyTonne(double r_unten, double r_oben, double hoehe, double profilradius, double z_unten);
  // Any piece of the outer side of a circle, also above or below its centre, which may lie beyond the axis.
  // Heights that the circle doesn't reach raise WerkzeugFehler.
  AsyTonne(Profilpunkt zentrum, double profilradius, double z_unten, double z_oben);

 private:
  AsyTonne(detail_::Tonnenkoerper body, Profilpunkt bottom, Profilpunkt top, double profilradius);
};

// The centre of the arc that bulges away from the axis between two rims.
Profilpunkt getTonnenzentrum(Profilpunkt bottom, Profilpunkt top, double profilradius);

}  // namespace prof
