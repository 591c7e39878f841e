#include "collision/contact/simplex.h"

#include "collision/contact/fehler.h"
#include "collision/contact/solvers.h"

namespace prof {

Kontakt kontaktInWelt(const Tippunkt& tip, const Kontakt& kontakt) {
  return {kontakt.abstand, kontakt.abstand > 0 ? richtungInWelt(tip, kontakt.normale) : Vektor(),
          punktInWelt(tip, kontakt.punkt)};
}

std::optional<std::pair<double, double>> Simplex::KollisionsIntervall(const Tippunkt& tip,
                                                                      const Werkzeug& element,
                                                                      const Vektor& direction) {
  constexpr double kTouch = 1e-8;  // mm; closer than this the normal may be rounding
  const double length = direction.Length();
  if (!(length >= kLaenge)) throw WerkzeugFehler();
  const Vektor step = richtungInWelt(tip, direction);
  const auto contactAt = [&](double t) {
    Tippunkt moved = tip;
    moved.ursprung += step * t;
    return AbstandWerkzeug(moved, element);
  };
  // Between convex bodies the distance is a convex function of a translation: a Newton step towards the
  // contact does not pass it, but for the rounding of the normal.
  const auto approach = [&](double t, double sense) -> std::optional<double> {
    double before = t, distanceBefore = 0;
    for (int i = 0; i < 200; ++i) {
      const Kontakt contact = contactAt(t);
      if (contact.abstand < -kTouch) {
        return pegasus([&](double s) { return contactAt(s).abstand; }, before, distanceBefore, t,
                       contact.abstand, 1e-12, kLaenge);
      }
      if (contact.abstand <= kTouch) return t;
      const double speed = sense * contact.normale.Dot(step);
      if (!(speed > 0)) break;
      before = t;
      distanceBefore = contact.abstand;
      t += sense * contact.abstand / speed;
    }
    return std::nullopt;
  };
  const auto leave = [&](double t, double sense) {
    double distance = element.GetHuellradius() / length;
    while (contactAt(t + sense * distance).abstand <= kTouch) distance *= 2;
    return approach(t + sense * distance, -sense).value_or(t);
  };

  const Kontakt start = contactAt(0);
  if (start.abstand <= kTouch) return std::minmax(leave(0, -1), leave(0, 1));
  const double sense = start.normale.Dot(step) > 0 ? 1 : -1;
  const std::optional<double> near = approach(0, sense);
  if (!near) return std::nullopt;
  return std::minmax(*near, leave(*near, sense));
}

}  // namespace prof
