// Contours from their elements, and as short text to compare them in tables of cases.
//
// "0,0 - 2,0 (90) 3,1 - 3,1": a line, an arc with its sweep, and a line of no length. A " | " stands where an
// element does not start exactly at the end of the one before. Numbers are rounded to five digits.
#pragma once

#include <sstream>

#include "cadcam/geometry/krvisitwith.h"

namespace cadcam {

// A contour of copies of the elements.
template <class... Elements>
kr2dContour<double> Chain(const Elements&... elements) {
  kr2dContour<double> contour;
  (contour.AddGeometry(misc::MakeAutoPointer<Elements>(elements)), ...);
  return contour;
}

inline std::string ToText(const krTPoint2d<double>& p) {
  const auto clean = [](double x) { return std::abs(x) < 1e-9 ? 0 : x; };
  std::ostringstream text;
  text.precision(5);
  text << clean(p.x) << ',' << clean(p.y);
  return text.str();
}

inline std::string ToText(const kr2dContour<double>& contour) {
  std::ostringstream text;
  text.precision(5);
  krTPoint2d<double> last;
  for (size_t i = 0; i < contour.GetElements().size(); ++i) {
    const kr2dGeometry<double>& element = *contour.GetElements()[i];
    const krTPoint2d<double> start = element.GetStartPoint();
    if (i == 0 || start != last) text << (i == 0 ? "" : " | ") << ToText(start);
    VisitWith(element, krOverloaded{
                           [&](const kr2dLine<double>&) { text << " - "; },
                           [&](const kr2dArc<double>& arc) { text << " (" << arc.GetSweepAngle() << ") "; },
                           [&](const kr2dGeometry<double>&) { text << " ? "; },
                       });
    text << ToText(last = element.GetEndPoint());
  }
  return text.str();
}

}  // namespace cadcam
