/*
 * Turns polylines, boxes and nested contours into contours of simple elements, and changes
 * contours in place. Flatten gathers copies through the recursion of AppendFlat, while the box
 * conversion goes through a polyline of the sides. CloseContour picks between a joining line,
 * moving both ends to their middle with ChangeEndPoints, and a full circle from CloseArc.
 */
#include "cadcam/contours/kr2dcontourutils.h"

#include "cadcam/contours/krarccreator.h"
#include "cadcam/contours/krboxrelation.h"
#include "cadcam/contours/krgeometryevaluator.h"
#include "cadcam/contours/krgeometryutils.h"
#include "cadcam/geometry/krvisitwith.h"
#include "mathdef/krangles.h"

namespace cadcam::kr2dContourUtils {
namespace {

using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using Element = Contour::Element;
using krGeometryUtils::FindArc;

void AppendFlat(const kr2dGeometry<double>& geometry, Contour& result) {
  VisitWith(geometry,
            krOverloaded{
                [&](const Contour& contour) {
                  // Nested contours are walked depth first, so the elements come out in the order
                  // of travel.
                  for (const Element& element : contour.GetElements()) AppendFlat(*element, result);
                },
                [&](const PolyLine& polyline) {
                  for (auto line = polyline.GetLinesBegin(); line != polyline.GetLinesEnd(); ++line) {
                    result.AddGeometry(misc::MakeAutoPointer<Line>(*line));
                  }
                },
                [&]<class Own>(const Own& own) { result.AddGeometry(misc::MakeAutoPointer<Own>(own)); },
            });
}

// Arcs keep their middle point.
Element ChangeEndPoints(const kr2dGeometry<double>& geometry, const Point& start, const Point& end) {
  if (const Arc* arc = FindArc(geometry)) {
    const Point middle = krGeometryEvaluator::GetPointFromParameter(*arc, 0.5);
    // When no arc through the three points comes back, control falls through to the straight line.
    if (const Element changed = krArcCreator::CreateThroughThreePoints(start, middle, end)) return changed;
  }
  return misc::MakeAutoPointer<Line>(start, end);
}

// The whole circle of an arc that almost is one, from a point on it.
Element CloseArc(const Arc& arc, const Point& end) {
  // With the center at (0, 0) and the point (0, 2) the circle has radius 2 and starts at 90
  // degrees; the sign of the old sweep keeps its direction.
  const Point toEnd = end - arc.GetCenter();
  return misc::MakeAutoPointer<Arc>(arc.GetCenter(), toEnd.Length(), mathdef::GetPolarAngleDeg(toEnd),
                                    std::copysign(360.0, arc.GetSweepAngle()), end, end);
}

}  // namespace

Contour Flatten(const kr2dGeometry<double>& geometry) {
  Contour result;
  AppendFlat(geometry, result);
  return result;
}

std::vector<Element> ExtractGeometries(const Contour& contour) {
  return Contour(contour).GetElements();
}

Contour ConvertPolyLineToContour(const PolyLine& polyline) {
  return polyline.GetPoints().size() < 2 ? Contour() : Contour(polyline);
}

Contour ConvertBoxToContour(const kr2dBoundingBox<double>& box) {
  return Contour(kr2dPolyLineUtils::CreateFromBoundingBox(box));
}

void CloseContour(Contour& contour) {
  const Point start = contour.GetStartPoint(), end = contour.GetEndPoint();
  if (start == end) return;
  std::vector<Element>& elements = contour.GetElements();
  Element &first = elements.front(), &last = elements.back();
  const Point middle = (start + end) * 0.5;
  const Arc* single = elements.size() == 1 ? FindArc(*first) : nullptr;
  if (SquaredDistance(start, end) > 1e-12) {
    elements.push_back(misc::MakeAutoPointer<Line>(end, start));
  } else if (elements.size() > 1) {
    // The new first element is held back until the last one is rebuilt, so an exception there
    // leaves the contour as it was.
    const Element changed = ChangeEndPoints(*first, middle, first->GetEndPoint());
    last = ChangeEndPoints(*last, last->GetStartPoint(), middle);
    first = changed;
  } else if (single && std::abs(single->GetSweepAngle()) > 180) {
    first = CloseArc(*single, middle);
  } else {
    // A lone line or short arc would shrink to a point if both ends moved to the middle, so it
    // gets a line back to its start.
    elements.push_back(misc::MakeAutoPointer<Line>(end, start));
  }
}

void ReplaceFlatArcsWithLines(Contour& contour) {
  for (Element& element : contour.GetElements()) {
    const Arc* arc = FindArc(*element);
    if (!arc || std::abs(arc->GetSweepAngle()) > 180) continue;
    const Point start = arc->GetStartPoint(), end = arc->GetEndPoint();
    const double radius = arc->GetRadius(), halfChord = Distance(start, end) / 2;
    // This is the height of the arc over its chord: radius 10 and chord 0.2 give about 0.0005, so
    // a line is drawn; chord 0.4 gives 0.002 and the arc stays.
    const double height = radius - std::sqrt(std::max(0.0, radius * radius - halfChord * halfChord));
    if (height < 0.000999999999 && height * 1000 < radius) element = misc::MakeAutoPointer<Line>(start, end);
  }
}

}  // namespace cadcam::kr2dContourUtils
