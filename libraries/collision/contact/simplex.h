// The pieces of a triangle mesh: corner (punkt.h), edge (kante.h) and triangle (dreieck.h), in the world.
#pragma once

#include <optional>
#include <span>
#include <utility>

#include "collision/contact/tippunkt.h"
#include "collision/contact/werkzeug.h"

namespace prof {

// The corners of a piece of a mesh: one, two or three.
using Ecken = std::span<const Vektor>;

class KR_EXPORT Simplex {
 public:
  virtual ~Simplex() = default;

  virtual Ecken GetEcken() const = 0;

  // Distance, normal and nearest point from the element at the given tool position, in the world. The normal
  // is zero where the two touch or overlap. Not const: the next search starts where this one ended.
  virtual Kontakt AbstandWerkzeug(const Tippunkt& tip, const Werkzeug& element) = 0;

  virtual double AbstandPunkt(const Vektor& point) const = 0;

  // The first and the last t at which the element, moved from the tool position by t * direction (in the
  // element's frame), touches. A direction of no length raises WerkzeugFehler.
  std::optional<std::pair<double, double>> KollisionsIntervall(const Tippunkt& tip, const Werkzeug& element,
                                                               const Vektor& direction);
  // The end of that interval, sought from a t back at which the element has left already; none if it never
  // touches before. Several times as fast.
  std::optional<double> Kollisionsende(const Tippunkt& tip, const Werkzeug& element, const Vektor& direction,
                                       double beyond);

 private:
  // The first touch from t on, in the sense 1 or -1, by an element that is free there.
  std::optional<double> Annaehern(const Tippunkt& tip, const Werkzeug& element, const Vektor& step, double t,
                                  double sense);
};

// An element's answer, turned into the world.
Kontakt kontaktInWelt(const Tippunkt& tip, const Kontakt& kontakt);

}  // namespace prof
