/*
 * Builds shifted copies of planar curves and leaves the originals as they are. Translate picks a
 * branch by the concrete type of the curve. A contour goes on to TranslateContour, which calls
 * Translate again for each element, so the two recurse through nested curves.
 */
#include "cadcam/planar/kr2dtranslator.h"

#include "cadcam/geometry/kr2dgeometryvisitorparam.h"
#include "cadcam/geometry/krvisitwith.h"

namespace cadcam::kr2dTranslator {

using Pointer = misc::krAutoPointer<kr2dGeometry<double>>;
using Point = krTPoint2d<double>;

Pointer Translate(const kr2dGeometry<double>& geometry, const Point& vector) {
  return VisitWith(
      geometry,
      krOverloaded{[&](const kr2dPolyLine<double>& polyline) -> Pointer {
                     return misc::MakeAutoPointer<kr2dPolyLine<double>>(TranslatePolyLine(polyline, vector));
                   },
                   [&](const kr2dContour<double>& contour) -> Pointer {
                     return misc::MakeAutoPointer<kr2dContour<double>>(TranslateContour(contour, vector));
                   },
                   [&](const kr2dArc<double>& arc) -> Pointer {
                     // A shift doesn't turn the arc, so radius and angles carry over. Both end
                     // points are shifted as stored, not worked out from the angles, so an end
                     // that equals a neighbour's exactly still does so afterwards.
                     return misc::MakeAutoPointer<kr2dArc<double>>(
                         arc.GetCenter() + vector, arc.GetRadius(), arc.GetStartAngle(), arc.GetSweepAngle(),
                         arc.GetStartPoint() + vector, arc.GetEndPoint() + vector);
                   },
                   [&](const kr2dLine<double>& line) -> Pointer {
                     return misc::MakeAutoPointer<kr2dLine<double>>(line.GetStartPoint() + vector,
                                                                    line.GetEndPoint() + vector);
                   },
                   [](const kr2dGeometry<double>& other) -> Pointer { ThrowNotImplemented(other); }});
}

kr2dPolyLine<double> TranslatePolyLine(const kr2dPolyLine<double>& polyline, const Point& vector) {
  kr2dPolyLine<double> result;
  result.GetPoints().reserve(polyline.GetPoints().size());
  for (const Point& point : polyline.GetPoints()) result.AddPoint(point + vector);
  return result;
}

kr2dContour<double> TranslateContour(const kr2dContour<double>& contour, const Point& vector) {
  kr2dContour<double> result;
  // An element that Translate can't handle raises here, and the contour built so far is dropped.
  for (const auto& element : contour.GetElements()) result.AddGeometry(Translate(*element, vector));
  return result;
}

}  // namespace cadcam::kr2dTranslator
