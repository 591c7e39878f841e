/*
 * Finds where a tool element comes nearest to a triangle, and how far a point is from one. The
 * search tries the corners, then the edges, then the plane, and stops at the first place that
 * passes its test. Each stage rests on the one before: an edge is tried only on the evidence of
 * the corners at both its ends, the plane only when no edge holds. The triangle remembers the
 * corner and the edge where a search stopped, so measuring changes it and two threads must not
 * measure the same object at once.
 */
#include "collision/contact/dreieck.h"

#include <algorithm>

#include "collision/contact/fehler.h"
#include "collision/contact/kante.h"

namespace prof {

namespace {

bool isOverTriangle(const Dreieck& triangle, const Vektor& point) {
  constexpr double kSlack = 1e-7;
  for (int i = 0; i < 3; ++i) {
    if (triangle.GetEdgeNormal(i).Dot(point - triangle.GetPoint(i)) < -kSlack) return false;
  }
  return true;
}

// For a triangle that is almost parallel to a flat face: the angles by which the search decides are lost in
// rounding, the distances are not.
Kontakt nearestEdge(const Tippunkt& tip, const Werkzeug& element, const Dreieck& triangle) {
  Kontakt nearest{HUGE_VAL, {}, {}};
  for (int i = 0; i < 3; ++i) {
    const Kontakt edge =
        Kante(triangle.GetPoint(i), triangle.GetPoint((i + 1) % 3)).AbstandWerkzeug(tip, element);
    if (edge.abstand < nearest.abstand) nearest = edge;
  }
  return nearest;
}

}  // namespace

Dreieck::Dreieck(const Vektor& p0, const Vektor& p1, const Vektor& p2)
    : points_{p0, p1, p2}, edges_{p1 - p0, p2 - p1, p0 - p2}, normal_(edges_[2].Cross(edges_[0])) {
  // Twice the triangle's area, so long slivers are refused as well as short edges. The negated
  // comparison also refuses NaN.
  const double length = normal_.Length();
  if (!(length >= kLaenge)) throw DreiecksFehler();
  normal_ = normal_ / length;
}

Kontakt Dreieck::AbstandWerkzeug(const Tippunkt& tip, const Werkzeug& element) {
  return dreieckAbstand(tip, element, *this, firstCorner_, firstEdge_);
}

double Dreieck::AbstandPunkt(const Vektor& point) const {
  const auto isInside = [&](int i) { return GetEdgeNormal(i).Dot(point - points_[i]) >= 0; };
  if (isInside(0) && isInside(1) && isInside(2)) return std::abs(normal_.Dot(point - points_[0]));
  const auto toEdge = [&](int i) { return distPointToSegment(points_[i], edges_[i], point); };
  return std::min({toEdge(0), toEdge(1), toEdge(2)});
}

Kontakt dreieckAbstand(const Tippunkt& tip, const Werkzeug& element, const Dreieck& triangle,
                       int& firstCorner, int& firstEdge) {
  const auto next = [](int i) { return i == 2 ? 0 : i + 1; };
  Seitentest corners[3];
  bool isForward = true;
  for (int test = 0; test < 3; ++test) {
    const int i = firstCorner, previous = next(next(i));
    const auto corner = element.AbstandPunkt(punktInWerkzeug(tip, triangle.GetPoint(i)),
                                             richtungInWerkzeug(tip, triangle.GetEdge(previous)),
                                             richtungInWerkzeug(tip, triangle.GetEdge(i)));
    if (corner.seiten.gilt) return kontaktInWelt(tip, corner);
    corners[i] = corner.seiten;
    // The first corner sets the direction for the whole round: from corner 0 it is 0, 1, 2 or 0,
    // 2, 1. Were it chosen anew each time, a corner could be tested twice and another left out,
    // yet the edges below need the results of all three. Three misses bring firstCorner back to
    // its old value.
    if (test == 0) isForward = corner.seiten.abgehend == -1;
    firstCorner = isForward ? next(i) : previous;
  }
  for (int test = 0; test < 3; ++test) {
    const int i = firstEdge;
    // Only between two corners that both point inward can an edge hold the nearest point.
    if (corners[i].abgehend == -1 && corners[next(i)].ankommend == 1) {
      const Vektor vector = richtungInWerkzeug(tip, triangle.GetEdge(i));
      const auto edge = element.AbstandGerade(punktInWerkzeug(tip, triangle.GetPoint(i)), vector,
                                              richtungInWerkzeug(tip, triangle.GetEdgeNormal(i)));
      if (edge.gilt) return kontaktInWelt(tip, querZurKante(edge, vector));
    }
    firstEdge = next(i);
  }
  const Kontakt plane =
      kontaktInWelt(tip, element.AbstandEbene(punktInWerkzeug(tip, triangle.GetPoint(0)),
                                              richtungInWerkzeug(tip, triangle.GetNormal())));
  // The plane has no borders, so its contact counts only if it falls on the triangle.
  return isOverTriangle(triangle, plane.punkt) ? plane : nearestEdge(tip, element, triangle);
}

}  // namespace prof
