#include "collision/contact/kante.h"

#include <algorithm>

#include "collision/contact/fehler.h"

namespace prof {

Kante::Kante(const Vektor& a, const Vektor& b) : start_(a), vector_(b - a) {
  if (!(vector_.Length() >= kLaenge)) throw KantenFehler();
}

Kontakt Kante::AbstandWerkzeug(const Tippunkt& tip, const Werkzeug& element) {
  return kanteAbstand(tip, element, *this, firstEnd_);
}

double Kante::AbstandPunkt(const Vektor& point) const {
  return distPointToSegment(start_, vector_, point);
}

double distPointToPoint(const Vektor& start, const Vektor& vector, const Vektor& point) {
  return (point - start).Dot(vector) / vector.SquaredLength();
}

double distPointToSegment(const Vektor& start, const Vektor& vector, const Vektor& point) {
  return Distance(start + vector * std::clamp(distPointToPoint(start, vector, point), 0.0, 1.0), point);
}

Kontakt kanteAbstand(const Tippunkt& tip, const Werkzeug& element, const Kante& edge, int& firstEnd) {
  const Vektor start = punktInWerkzeug(tip, edge.GetStart());
  const Vektor vector = richtungInWerkzeug(tip, edge.GetVector());
  for (int test = 0; test < 2; ++test) {
    const auto end = firstEnd == 0 ? element.AbstandPunkt(start, {}, vector)
                                   : element.AbstandPunkt(start + vector, vector, {});
    if (end.seiten.gilt) return kontaktInWelt(tip, end);
    firstEnd = 1 - firstEnd;
  }
  return kontaktInWelt(tip, element.AbstandGerade(start, vector));
}

}  // namespace prof
