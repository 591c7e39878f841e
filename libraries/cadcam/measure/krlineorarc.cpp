/*
 * Converts between curves known only as kr2dGeometry and lines or arcs held by value.
 */
#include "cadcam/measure/krlineorarc.h"

#include "cadcam/geometry/kr2dgeometryvisitorparam.h"
#include "cadcam/geometry/krvisitwith.h"

namespace cadcam {

// The last overload catches polylines and contours. It returns nothing, so its result type has to
// be written out.
krLineOrArc ToLineOrArc(const kr2dGeometry<double>& geometry) {
  return VisitWith(
      geometry,
      krOverloaded{
          [](const kr2dLine<double>& line) { return krLineOrArc(line); },
          [](const kr2dArc<double>& arc) { return krLineOrArc(arc); },
          [](const kr2dPoint<double>& point) { return krLineOrArc(kr2dLine<double>(point, point)); },
          [](const kr2dGeometry<double>& other) -> krLineOrArc { ThrowNotImplemented(other); },
      });
}

// The lambda runs with the concrete type, so the element is made as a line or as an arc.
kr2dContour<double>::Element ToElement(const krLineOrArc& curve) {
  return std::visit(
      []<class Curve>(const Curve& own) -> kr2dContour<double>::Element {
        return misc::MakeAutoPointer<Curve>(own);
      },
      curve);
}

}  // namespace cadcam
