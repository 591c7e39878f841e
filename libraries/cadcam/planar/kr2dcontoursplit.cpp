/*
 * Walks any planar geometry down to its single lines and arcs, cuts each of them and hands the
 * pieces to two contours. Polylines are taken edge by edge and nested contours by recursion, so
 * the nesting is gone from the result while the order of travel stays. A line that SplitLineByLine
 * refuses goes to AddUncut, where the caller's option decides.
 */
#include "cadcam/planar/kr2dcontoursplit.h"

#include "cadcam/contours/splitbyline.h"
#include "cadcam/geometry/krvisitwith.h"

namespace intersect {
namespace {

using namespace cadcam;
using Contour = kr2dContour<double>;
using Line = kr2dLine<double>;

void AddUncut(const Line& line, ImpossibleSplit option, Contour& first, Contour& second) {
  const auto addTo = [&](Contour& contour) { contour.AddGeometry(misc::MakeAutoPointer<Line>(line)); };
  switch (option) {
    case ImpossibleSplit::AddToFirst:
      return addTo(first);
    case ImpossibleSplit::AddToSecond:
      return addTo(second);
    case ImpossibleSplit::AddToBoth:
      return addTo(first), addTo(second);
    case ImpossibleSplit::Skip:
      return;
    case ImpossibleSplit::Throw:
      throw misc::krException(0, L"Split geoemtry impossible");
  }
  // Reached only by a value outside the enumeration, since each case above returns or throws.
  throw misc::krException(0, L"Unknown type of impossible split option");
}

}  // namespace

void kr2dContourSplit(const kr2dGeometry<double>& geometry, const Line& cut, ImpossibleSplit option,
                      Contour& first, Contour& second) {
  // These refer to the callers' own lists, so pieces that were added before an element raises stay
  // in both contours.
  kr2dPieces &left = first.GetElements(), &right = second.GetElements();
  const auto splitLine = [&](const Line& line) {
    if (!SplitLineByLine(line, cut, left, right)) AddUncut(line, option, first, second);
  };
  VisitWith(geometry,
            krOverloaded{
                splitLine,
                [&](const kr2dArc<double>& arc) { SplitArcByLine(arc, cut, left, right); },
                [&](const kr2dPolyLine<double>& polyline) {
                  std::for_each(polyline.GetLinesBegin(), polyline.GetLinesEnd(), splitLine);
                },
                [&](const Contour& contour) {
                  for (const auto& element : contour.GetElements()) {
                    kr2dContourSplit(*element, cut, option, first, second);
                  }
                },
                [](const kr2dPoint<double>&) { throw misc::krException(0, L"Unable to split a point"); },
            });
}

}  // namespace intersect
