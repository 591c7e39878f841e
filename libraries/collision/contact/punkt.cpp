/*
 * Takes a world point into the element's frame, lets the element answer there and turns that
 * answer back into the world.
 */
#include "collision/contact/punkt.h"

namespace prof {

Kontakt punktAbstand(const Tippunkt& tip, const Werkzeug& element, const Vektor& point) {
  return kontaktInWelt(tip, element.AbstandPunkt(punktInWerkzeug(tip, point)));
}

Kontakt Punkt::AbstandWerkzeug(const Tippunkt& tip, const Werkzeug& element) {
  return punktAbstand(tip, element, point_);
}

double Punkt::AbstandPunkt(const Vektor& point) const {
  return Distance(point_, point);
}

}  // namespace prof
