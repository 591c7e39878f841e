#include "cadcam/contours/closecontour.h"

#include "cadcam/contours/krarccreator.h"
#include "cadcam/contours/krgeometryevaluator.h"
#include "cadcam/contours/krgeometryutils.h"
#include "mathdef/krangles.h"

namespace cadcam::kr2dContourUtils {
namespace {

using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using Element = kr2dContour<double>::Element;
using krGeometryUtils::FindArc;

// Arcs keep their middle point.
Element ChangeEndPoints(const kr2dGeometry<double>& geometry, const Point& start, const Point& end) {
  if (const Arc* arc = FindArc(geometry)) {
    const Point middle = krGeometryEvaluator::GetPointFromParameter(*arc, 0.5);
    if (const Element changed = krArcCreator::CreateThroughThreePoints(start, middle, end)) return changed;
  }
  return misc::MakeAutoPointer<Line>(start, end);
}

// The whole circle of an arc that almost is one, from a point on it.
Element CloseArc(const Arc& arc, const Point& end) {
  const Point toEnd = end - arc.GetCenter();
  return misc::MakeAutoPointer<Arc>(arc.GetCenter(), toEnd.Length(), mathdef::GetPolarAngleDeg(toEnd),
                                    std::copysign(360.0, arc.GetSweepAngle()), end, end);
}

}  // namespace

void CloseContour(kr2dContour<double>& contour) {
  const Point start = contour.GetStartPoint(), end = contour.GetEndPoint();
  if (start == end) return;
  std::vector<Element>& elements = contour.GetElements();
  Element &first = elements.front(), &last = elements.back();
  const Point middle = (start + end) * 0.5;
  const Arc* single = elements.size() == 1 ? FindArc(*first) : nullptr;
  if (SquaredDistance(start, end) > 1e-12) {
    elements.push_back(misc::MakeAutoPointer<Line>(end, start));
  } else if (elements.size() > 1) {
    const Element changed = ChangeEndPoints(*first, middle, first->GetEndPoint());
    last = ChangeEndPoints(*last, last->GetStartPoint(), middle);
    first = changed;
  } else if (single && std::abs(single->GetSweepAngle()) > 180) {
    first = CloseArc(*single, middle);
  } else {
    elements.push_back(misc::MakeAutoPointer<Line>(end, start));
  }
}

}  // namespace cadcam::kr2dContourUtils
