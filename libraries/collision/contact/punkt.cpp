#include "collision/contact/punkt.h"

namespace prof {

Kontakt kontaktInWelt(const Tippunkt& tip, const Kontakt& kontakt) {
  return {kontakt.abstand, kontakt.abstand > 0 ? richtungInWelt(tip, kontakt.normale) : Vektor(),
          punktInWelt(tip, kontakt.punkt)};
}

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
