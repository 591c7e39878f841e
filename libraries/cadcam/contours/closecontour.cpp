/*
 * Closes a contour in place. The width of the gap and the number of elements decide whether both
 * end elements are rebuilt to a shared middle point, a single long arc is rebuilt, or a closing
 * line is added.
 */
#include "cadcam/contours/closecontour.h"

#include "cadcam/contours/reconstruct.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/measure/krgeometryutils.h"

namespace cadcam::kr2dContourUtils {
namespace {

using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using Element = kr2dContour<double>::Element;
using kr2dGeometryUtils::Reconstruct;
using krGeometryUtils::FindArc;

}  // namespace

void CloseContour(kr2dContour<double>& contour) {
  const Point start = contour.GetStartPoint(), end = contour.GetEndPoint();
  if (start == end) return;
  std::vector<Element>& elements = contour.GetElements();
  Element &first = elements.front(), &last = elements.back();
  const Point middle = (start + end) * 0.5;
  const Arc* single = elements.size() == 1 ? FindArc(*first) : nullptr;
  // Squares are compared: a gap of 0.001 gives 1e-6, which is more than 1e-12, and gets a line.
  if (SquaredDistance(start, end) > 1e-12) {
    elements.push_back(misc::MakeAutoPointer<Line>(end, start));
  } else if (elements.size() > 1) {
    const Element changed = Reconstruct(*first, middle, first->GetEndPoint());
    last = Reconstruct(*last, last->GetStartPoint(), middle);
    first = changed;
  } else if (single && std::abs(single->GetSweepAngle()) > 180) {
    first = Reconstruct(*single, middle, middle);
  } else {
    // Moving both ends of a lone line or short arc to one point would leave nothing of it.
    elements.push_back(misc::MakeAutoPointer<Line>(end, start));
  }
}

}  // namespace cadcam::kr2dContourUtils
