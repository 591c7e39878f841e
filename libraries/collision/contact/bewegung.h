// The motion of a tool element from one tool position to another.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "collision/contact/simplex.h"

namespace prof {

// The element's origin travels on a straight line while the axis turns evenly, the shortest way. Parameters
// run from 0 at the start to 1 at the end.
class KR_EXPORT Bewegung {
 public:
  using Intervall = std::pair<double, double>;

  // The axes are unit vectors.
  Bewegung(const Vektor& start, const Vektor& startAxis, const Vektor& end, const Vektor& endAxis);

  Tippunkt TippunktBei(double t) const;
  // By how much the axis turns, in radians.
  double GetDrehwinkel() const { return angle_; }

  // The first and the last moment within a range at which the element touches, to 1e-8 mm.
  std::optional<Intervall> KollisionsIntervall(const Werkzeug& element, Simplex& simplex, double from = 0,
                                               double to = 1) const;

  // Seen from the element, how far a fixed point may leave the straight way between two moments.
  double GetBiegung(const Vektor& point, double from, double to) const;

  // When a fixed point passes through the plane across the axis at this height of the element's frame. Not
  // counted is where it only comes up to the plane.
  std::vector<double> HoehenDurchgaenge(const Vektor& point, double height, double from, double to) const;

 private:
  Vektor GetAxis(double t) const;
  // No second derivative of a fixed point's place in the element's frame is larger.
  double GetLargestBend(const Vektor& point, double from, double to) const;
  // Over how much of the motion nothing can touch that is so far away at t. The range ahead is negative
  // backwards; infinity stands for all of it.
  double GetSafeStep(const Kontakt& kontakt, double t, double range, const Werkzeug& element,
                     Ecken corners) const;
  // Two answers to that, each safe, for a distance between the element and the corners along the normal. The
  // reach and the nearest corner are those at t.
  double GetStepToStandingPlane(const Vektor& normal, double t, double range, const Werkzeug& element,
                                double distance, double reach) const;
  double GetStepToMovingPlane(const Vektor& normal, double t, double range, Ecken corners, double distance,
                              double nearest) const;
  // How far the element reaches from its origin along the normal.
  double GetReach(const Vektor& normal, double t, const Werkzeug& element) const;
  // The same for the corners, against the normal, which a step beyond t has turned with the axis.
  double GetNearest(const Vektor& normal, double t, double step, Ecken corners) const;

  Vektor start_, way_;
  Vektor axis_, turned_, pivot_;  // the axis turns about the pivot, towards the turned one
  double angle_;
};

}  // namespace prof
