/*
 * Finds where an element moved along a direction starts and stops touching a mesh piece, using
 * nothing but AbstandWerkzeug at shifted tool positions. Annaehern walks from a free position to
 * the first contact. KollisionsIntervall uses it for both ends, reaching the far one by jumping
 * beyond the piece and walking back. Results are multiples of the given direction, not lengths.
 */
#include "collision/contact/simplex.h"

#include "collision/contact/fehler.h"
#include "collision/contact/solvers.h"

namespace prof {

namespace {

Vektor getStep(const Tippunkt& tip, const Vektor& direction) {
  if (!(direction.Length() >= kLaenge)) throw WerkzeugFehler();
  return richtungInWelt(tip, direction);
}

Tippunkt moveTip(Tippunkt tip, const Vektor& way) {
  tip.ursprung += way;
  return tip;
}

}  // namespace

// Without a positive distance the normal is set to zero, which callers must expect on touch or
// overlap.
Kontakt kontaktInWelt(const Tippunkt& tip, const Kontakt& kontakt) {
  return {kontakt.abstand, kontakt.abstand > 0 ? richtungInWelt(tip, kontakt.normale) : Vektor(),
          punktInWelt(tip, kontakt.punkt)};
}

std::optional<double> Simplex::Annaehern(const Tippunkt& tip, const Werkzeug& element, const Vektor& step,
                                         double t, double sense) {
  const auto contactAt = [&](double s) { return AbstandWerkzeug(moveTip(tip, step * s), element); };
  // Between convex bodies the distance is a convex function of a translation: a Newton step towards the
  // contact does not pass it, but for the rounding of the normal.
  double before = t, distanceBefore = 0;
  for (int i = 0; i < 200; ++i) {
    const Kontakt contact = contactAt(t);
    // The step went in too far: the contact lies between the last free t and this one, so the root
    // is bracketed there.
    if (contact.abstand < -kTouch) {
      return pegasus([&](double s) { return contactAt(s).abstand; }, before, distanceBefore, t,
                     contact.abstand, 1e-12, kLaenge);
    }
    if (contact.abstand <= kTouch) return t;
    const double speed = sense * contact.normale.Dot(step);
    // The distance no longer shrinks in this sense, so the element passes by. Otherwise distance 6
    // at speed 2 moves t by 3.
    if (!(speed > 0)) break;
    before = t;
    distanceBefore = contact.abstand;
    t += sense * contact.abstand / speed;
  }
  return std::nullopt;
}

std::optional<std::pair<double, double>> Simplex::KollisionsIntervall(const Tippunkt& tip,
                                                                      const Werkzeug& element,
                                                                      const Vektor& direction) {
  const Vektor step = getStep(tip, direction);
  const auto leave = [&](double t, double sense) {
    // Starts one hull radius away and doubles until free: radius 10 and step length 2 try 5, 10,
    // 20.
    double distance = element.GetHuellradius() / step.Length();
    while (AbstandWerkzeug(moveTip(tip, step * (t + sense * distance)), element).abstand <= kTouch) {
      distance *= 2;
    }
    return Annaehern(tip, element, step, t + sense * distance, -sense).value_or(t);
  };

  const Kontakt start = AbstandWerkzeug(tip, element);
  if (start.abstand <= kTouch) return std::minmax(leave(0, -1), leave(0, 1));
  const double sense = start.normale.Dot(step) > 0 ? 1 : -1;
  const std::optional<double> near = Annaehern(tip, element, step, 0, sense);
  if (!near) return std::nullopt;
  // With sense -1 the first touch is the larger t: -3 and -7 become {-7, -3}.
  return std::minmax(*near, leave(*near, sense));
}

std::optional<double> Simplex::Kollisionsende(const Tippunkt& tip, const Werkzeug& element,
                                              const Vektor& direction, double beyond) {
  return Annaehern(tip, element, getStep(tip, direction), beyond, -1);
}

}  // namespace prof
