// A tool element with a bore: an outer element without an inner one of the same height.
#pragma once

#include "collision/contact/bewegung.h"
#include "collision/contact/werkzeug_irreg.h"

namespace prof {

class KR_EXPORT HohlWerkzeug {
 public:
  // Both must outlive the tool. Elements without faces raise NichtAlsHohlWerkzeugTeilMoeglichFehler; those
  // that differ in height, and an inner one that is wider at an end, HohlWerkzeugFehler.
  HohlWerkzeug(const Werkzeug& outer, const Werkzeug& inner);

  // Whether the piece, as far as it lies between the faces, lies within the bore. What touches neither does
  // not.
  bool IsInBohrung(const Tippunkt& tip, Ecken corners) const { return GetRaum(tip, corners) >= -kTouch; }

  // When the piece touches the wall, in ascending order. Breaks shorter than 1e-7 are passed over.
  std::vector<Bewegung::Intervall> KollisionsIntervalle(const Bewegung& motion, Ecken corners,
                                                        double from = 0, double to = 1) const;

 private:
  // How far the piece is from the wall around it; -HUGE_VAL where none of it lies between the faces.
  double GetRaum(const Tippunkt& tip, Ecken corners) const;
  // Whether the piece may touch the wall between two moments at which it lies in the bore.
  bool MayLeaveBohrung(const Bewegung& motion, Ecken corners, Bewegung::Intervall inside) const;
  // When the piece lies within the bore, provided that no corner passes through the plane of a face.
  std::optional<Bewegung::Intervall> GetIntervallInBohrung(const Bewegung& motion, Ecken corners,
                                                           Bewegung::Intervall range) const;

  const Werkzeug_irreg &outer_, &inner_;
};

}  // namespace prof
