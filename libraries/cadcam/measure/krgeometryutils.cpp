/*
 * Answers questions about planar curves, many of them by finding the concrete kind behind a
 * kr2dGeometry. VisitWith does this with a set of overloads and a catch-all for the kinds that
 * don't matter; AreTwins uses it for the first curve and a check of the kind for the second.
 * Comparisons are exact in AreLinesCoincident, use the caller's tolerance in IsClosed, and grow
 * with the size of the curves in IsExtremumPointsInEndpoints and AreTwins.
 */
#include "cadcam/measure/krgeometryutils.h"

#include <algorithm>

#include "cadcam/geometry/kr2dgeometryvisitorparam.h"
#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/geometry/krvisitwith.h"

namespace cadcam::krGeometryUtils {
namespace {

using Geometry = kr2dGeometry<double>;

template <class Kind>
bool Is(const Geometry& geometry) {
  // Overload resolution prefers the exact kind; the base class catches the rest.
  return VisitWith(geometry,
                   krOverloaded{[](const Kind&) { return true; }, [](const Geometry&) { return false; }});
}

}  // namespace

bool IsArc(const Geometry& geometry) {
  return Is<kr2dArc<double>>(geometry);
}
bool IsLine(const Geometry& geometry) {
  return Is<kr2dLine<double>>(geometry);
}
bool IsContour(const Geometry& geometry) {
  return Is<kr2dContour<double>>(geometry);
}

const kr2dArc<double>* FindArc(const Geometry& geometry) {
  kr2dArcOrLineConstVisitor<double> visitor;
  geometry.AcceptVisitor(visitor);
  return visitor.arc;
}

bool ContainsArc(const kr2dContour<double>& contour) {
  const auto& elements = contour.GetElements();
  return std::any_of(elements.begin(), elements.end(), [](const auto& element) { return IsArc(*element); });
}

bool IsClosed(const Geometry& geometry, double tolerance) {
  // Validity is asked first, so the ends are taken only from a valid curve. Comparing squares
  // saves the root.
  return geometry.IsValid(tolerance) &&
         SquaredDistance(geometry.GetStartPoint(), geometry.GetEndPoint()) <= tolerance * tolerance;
}

bool IsExtremumPointsInEndpoints(const Geometry& geometry) {
  kr2dBoundingBox<double> ends;
  ends.SetFromCorners(geometry.GetStartPoint(), geometry.GetEndPoint());
  const kr2dBoundingBox<double> box = geometry.GetBoundingBox();
  // The limit is relative: with a largest coordinate of 1000 the boxes may differ by 1e-9.
  const double tolerance = 1e-12 * std::max(GetLargestCoordinate(ends), GetLargestCoordinate(box));
  // A half circle from (1, 0) through (0, 1) to (-1, 0) fails, as it reaches y = 1 while the box
  // of its ends stays at 0. The quarter from (1, 0) to (0, 1) passes.
  return std::abs(ends.min.x - box.min.x) <= tolerance && std::abs(ends.max.x - box.max.x) <= tolerance &&
         std::abs(ends.min.y - box.min.y) <= tolerance && std::abs(ends.max.y - box.max.y) <= tolerance;
}

bool AreExtremumPointsInEndpoints(const std::vector<kr2dContour<double>::Element>& geometries) {
  // An empty list gives true.
  return std::all_of(geometries.begin(), geometries.end(),
                     [](const auto& geometry) { return IsExtremumPointsInEndpoints(*geometry); });
}

}  // namespace cadcam::krGeometryUtils

namespace cadcam {

bool AreLinesCoincident(const kr2dLine<double>& a, const kr2dLine<double>& b) {
  return (a.GetStartPoint() == b.GetStartPoint() && a.GetEndPoint() == b.GetEndPoint()) ||
         (a.GetStartPoint() == b.GetEndPoint() && a.GetEndPoint() == b.GetStartPoint());
}

bool AreTwins(const kr2dGeometry<double>& a, const kr2dGeometry<double>& b) {
  using Arc = kr2dArc<double>;
  using Contour = kr2dContour<double>;
  using Scale = krScaleCalculator<double>;
  const auto isSame = [&](const krTPoint2d<double>& p, const krTPoint2d<double>& q) {
    // The larger scale of the two sets the limit, so the order of the arguments doesn't matter.
    return GetLargestCoordinate(p - q) <= 1e-12 * std::max(Scale::GetScale(a), Scale::GetScale(b));
  };
  const auto haveSameEnds = [&] {
    return isSame(a.GetStartPoint(), b.GetStartPoint()) && isSame(a.GetEndPoint(), b.GetEndPoint());
  };
  const auto getMiddle = [](const Arc& arc) {
    return arc.GetPointAtAngle(arc.GetStartAngle() + arc.GetSweepAngle() / 2);
  };
  return VisitWith(
      a, krOverloaded{[&](const kr2dLine<double>&) { return krGeometryUtils::IsLine(b) && haveSameEnds(); },
                      [&](const Arc& arc) {
                        const auto* other = dynamic_cast<const Arc*>(&b);
                        // Many arcs share two ends, so the middles must agree too. The sign of the
                        // sweep is still needed: full circles of 360 and -360 degrees have the
                        // same ends and middle but run opposite ways.
                        return other && haveSameEnds() && isSame(getMiddle(arc), getMiddle(*other)) &&
                               (arc.GetSweepAngle() <=> 0) == (other->GetSweepAngle() <=> 0);
                      },
                      [&](const Contour& contour) {
                        const auto* other = dynamic_cast<const Contour*>(&b);
                        // The number of elements must agree as well. Each pair is compared by its
                        // own scale, not by that of the contours.
                        return other && std::ranges::equal(contour.GetElements(), other->GetElements(),
                                                           [](const auto& element, const auto& twin) {
                                                             return AreTwins(*element, *twin);
                                                           });
                      },
                      [](const kr2dGeometry<double>&) { return false; }});
}

}  // namespace cadcam
