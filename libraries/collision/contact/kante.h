// An edge of a mesh.
#pragma once

#include "collision/contact/simplex.h"

namespace prof {

class KR_EXPORT Kante : public Simplex {
 public:
  // An edge shorter than 1e-9 raises KantenFehler.
  Kante(const Vektor& a, const Vektor& b);

  const Vektor& GetStart() const { return ends_[0]; }
  const Vektor& GetVector() const { return vector_; }

  Ecken GetEcken() const override { return ends_; }
  Kontakt AbstandWerkzeug(const Tippunkt& tip, const Werkzeug& element) override;
  double AbstandPunkt(const Vektor& point) const override;

 private:
  Vektor ends_[2], vector_;
  int firstEnd_ = 0;
};

// Where the perpendicular from a point meets the line of a segment: 0 at its start, 1 at its end.
double distPointToPoint(const Vektor& start, const Vektor& vector, const Vektor& point);

double distPointToSegment(const Vektor& start, const Vektor& vector, const Vektor& point);

// Between the ends of an edge the normal is perpendicular to it. Of bodies that all but touch, rounding hides
// that.
Kontakt querZurKante(Kontakt kontakt, const Vektor& edge);

// The search begins at the given end, 0 or 1, and leaves there the one where it stopped.
Kontakt kanteAbstand(const Tippunkt& tip, const Werkzeug& element, const Kante& edge, int& firstEnd);

}  // namespace prof
