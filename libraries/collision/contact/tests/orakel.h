// The answers of a tool element by brute force. The signed distance to a convex solid is a convex function:
// the distance to the boundary of the profile and searches in one dimension give everything.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "collision/contact/simplex.h"

namespace prof {

// A piece of a profile's boundary: a straight line, or the arc about the centre that runs from the first end
// to the second in the sense from +z to +r; half a circle at most.
struct Profilstueck {
  Profilpunkt from, to;
  bool isArc = false;
  Profilpunkt centre{};
};

class Orakel {
 public:
  // The pieces of the boundary, without the axis.
  explicit Orakel(std::vector<Profilstueck> pieces) : pieces_(std::move(pieces)) {}

  double Punkt(const Vektor& p) const;
  double Strecke(const Vektor& from, const Vektor& to) const;
  double Dreieck(const Vektor& a, const Vektor& b, const Vektor& c) const;
  // A plane through the point, within the reach from the axis.
  double Ebene(const Vektor& point, const Vektor& normal, double reach) const;
  double RadiusInHoehe(double z) const;
  double Reichweite(Profilpunkt direction) const;

 private:
  std::vector<Profilstueck> pieces_;
};

// The smallest value of a convex function over [low, high].
double convexMinimum(const std::function<double(double)>& f, double low, double high);

// Asks the element about random points, lines, planes, edges and triangles and compares with the oracle:
// distances, normals and contact points, to 1e-7 for an element of 10 mm. On a grid all coordinates are
// multiples of half a millimetre, so that points fall on borders and axes. Gives the number of wrong answers
// and describes the first ones. The environment variable PROF_CASES replaces the number of cases, for long
// runs.
struct Pruefergebnis {
  int faults = 0;
  std::string text;
};
Pruefergebnis compareWithOracle(const Werkzeug& element, const Orakel& oracle, int cases, bool onGrid,
                                unsigned seed);

}  // namespace prof
