/*
 * Measures an edge against a tool element or a point. For an element both ends are tried first,
 * beginning with the one where the last search stopped, and the stretch between them is taken only
 * when both fail. As the edge remembers that end, measuring changes it.
 */
#include "collision/contact/kante.h"

#include <algorithm>

#include "collision/contact/fehler.h"

namespace prof {

Kante::Kante(const Vektor& a, const Vektor& b) : ends_{a, b}, vector_(b - a) {
  if (!(vector_.Length() >= kLaenge)) throw KantenFehler();
}

Kontakt Kante::AbstandWerkzeug(const Tippunkt& tip, const Werkzeug& element) {
  return kanteAbstand(tip, element, *this, firstEnd_);
}

double Kante::AbstandPunkt(const Vektor& point) const {
  return distPointToSegment(ends_[0], vector_, point);
}

double distPointToPoint(const Vektor& start, const Vektor& vector, const Vektor& point) {
  // The result is not limited to the segment: for a vector of length 4 and a point 6 along it, 24
  // / 16 = 1.5, which distPointToSegment clamps to the end.
  return (point - start).Dot(vector) / vector.SquaredLength();
}

double distPointToSegment(const Vektor& start, const Vektor& vector, const Vektor& point) {
  return Distance(start + vector * std::clamp(distPointToPoint(start, vector, point), 0.0, 1.0), point);
}

Kontakt querZurKante(Kontakt kontakt, const Vektor& edge) {
  constexpr double kRounding = 1e-5;
  const double along = kontakt.normale.Dot(edge), square = edge.SquaredLength();
  if (along * along < kRounding * kRounding * square) kontakt.normale -= edge * (along / square);
  return kontakt;
}

Kontakt kanteAbstand(const Tippunkt& tip, const Werkzeug& element, const Kante& edge, int& firstEnd) {
  const Vektor start = punktInWerkzeug(tip, edge.GetStart());
  const Vektor vector = richtungInWerkzeug(tip, edge.GetVector());
  for (int test = 0; test < 2; ++test) {
    // The empty vector stands for the neighbour that an end of a single edge lacks. Two misses
    // leave firstEnd as it was.
    const auto end = firstEnd == 0 ? element.AbstandPunkt(start, {}, vector)
                                   : element.AbstandPunkt(start + vector, vector, {});
    if (end.seiten.gilt) return kontaktInWelt(tip, end);
    firstEnd = 1 - firstEnd;
  }
  return kontaktInWelt(tip, querZurKante(element.AbstandGerade(start, vector), vector));
}

}  // namespace prof
