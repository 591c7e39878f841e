/*
 * Rebuilds curves as flat contours or closed polylines. Flatten hands an empty contour down the
 * recursion of AppendFlat, which appends at the end, so the order of travel is kept through nested
 * contours and polylines.
 */
#include "cadcam/contours/contourconversion.h"

#include "cadcam/geometry/krvisitwith.h"

namespace cadcam {
namespace {

using Line = kr2dLine<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using Element = Contour::Element;

void AppendFlat(const kr2dGeometry<double>& geometry, Contour& result) {
  VisitWith(geometry,
            krOverloaded{
                [&](const Contour& contour) {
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

}  // namespace

Contour kr2dContourUtils::Flatten(const kr2dGeometry<double>& geometry) {
  Contour result;
  AppendFlat(geometry, result);
  return result;
}

std::vector<Element> kr2dContourUtils::ExtractGeometries(const Contour& contour) {
  // The elements are taken from a temporary copy, so the caller can change them without touching
  // the contour.
  return Contour(contour).GetElements();
}

kr2dPolyLine<double> kr2dPolyLineUtils::CreateFromBoundingBox(const kr2dBoundingBox<double>& box) {
  if (!box.IsInitialized()) return {};
  // A box from (0, 0) to (2, 1) gives (0, 0), (0, 1), (2, 1), (2, 0), and Close leads back to (0,
  // 0).
  kr2dPolyLine<double> sides{box.min, {box.min.x, box.max.y}, box.max, {box.max.x, box.min.y}};
  sides.Close();
  return sides;
}

}  // namespace cadcam
