// A corner of a mesh.
#pragma once

#include "collision/contact/simplex.h"

namespace prof {

class KR_EXPORT Punkt : public Simplex {
 public:
  explicit Punkt(const Vektor& point) : point_(point) {}

  const Vektor& GetPoint() const { return point_; }

  // The span points at this object's own member, so it must not outlive the Punkt.
  Ecken GetEcken() const override { return {&point_, 1}; }
  Kontakt AbstandWerkzeug(const Tippunkt& tip, const Werkzeug& element) override;
  double AbstandPunkt(const Vektor& point) const override;

 private:
  Vektor point_;
};

// For callers that have a bare world point and need no Punkt.
Kontakt punktAbstand(const Tippunkt& tip, const Werkzeug& element, const Vektor& point);

}  // namespace prof
