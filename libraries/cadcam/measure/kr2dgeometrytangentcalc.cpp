/*
 * Finds the direction of travel at a parameter of a curve, together with a line of the same length
 * along it. One dispatcher checks the parameter and picks the method for the kind of curve.
 * Contours turn the parameter into a length, find the element there and call the dispatcher again
 * with that element's own parameter.
 */
#include "cadcam/measure/kr2dgeometrytangentcalc.h"

#include <algorithm>

#include "cadcam/geometry/kr2dgeometryvisitorparam.h"
#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "misc/krrangeexception.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Geometry = kr2dGeometry<double>;
using Line = kr2dLine<double>;

constexpr double kParameterTolerance = 1e-12;

struct Tangent {
  Point direction;
  Line line;
};

// Declared ahead because contours call it for their elements, which may be contours too.
Tangent GetTangent(const Geometry& geometry, double t);

Tangent GetLineTangent(const Line& line) {
  return {line.GetEndPoint() - line.GetStartPoint(), line};
}

Tangent GetArcTangent(const kr2dArc<double>& arc, double t) {
  const Point p = krGeometryEvaluator::GetPointFromParameter(arc, t), radius = p - arc.GetCenter();
  const bool isAtEnd = t <= kParameterTolerance || 1 - t <= kParameterTolerance;
  // An arc without radius has no direction inside, but at its ends the zero vector is returned
  // instead of raising.
  if (radius == Point() && !isAtEnd) throw krcadcamException(2189);
  // The radius turned by 90 degrees: (1, 0) becomes (0, 1) counter-clockwise and (0, -1)
  // clockwise.
  const Point direction = arc.IsClockwise() ? Point(radius.y, -radius.x) : Point(-radius.y, radius.x);
  return {direction, t < 0.5 ? Line(p, p + direction) : Line(p - direction, p)};
}

Tangent GetPolyLineTangent(const kr2dPolyLine<double>& polyline, double t) {
  const auto fail = [](const wchar_t* text) {
    throw misc::krException(
        0,
        misc::krstring(L"cadcam::kr2dGeometryTangentCalc<double>::krDirectionCalcVisitor::Visit: ") + text);
  };
  const std::vector<Point>& points = polyline.GetPoints();
  if (points.size() < 2) fail(L"Can't determine tangent for empty polyline");
  if (t <= kParameterTolerance) return GetLineTangent({points[0], points[1]});
  if (1 - t > kParameterTolerance) fail(L"Custom parameter direction is not implemented!");
  return GetLineTangent({points[points.size() - 2], points.back()});
}

Tangent GetContourTangent(const kr2dContour<double>& contour, double t) {
  if (contour.GetElements().empty()) throw misc::krException(0, L"Can't determine tangent for empty contour");
  const double target = contour.GetLength() * t;
  const Geometry* last = nullptr;
  double length = 0;
  for (const auto& element : contour.GetElements()) {
    const double own = element->GetLength();
    // Such elements have no direction to give, and their length would be a divisor below.
    if (own == 0) continue;
    // With elements of length 2 and 3, t = 0.5 aims at 2.5, which is 0.5 / 3 of the second. At t =
    // 0.4 the target is the joint itself, and the earlier element answers with its end. Parameters
    // next to 1 skip this, so that rounding in the summed lengths can't miss the end.
    if (1 - t > kParameterTolerance && target - kParameterTolerance <= length + own) {
      // The tolerance can let the target lie slightly past the element's end, hence the clamp; an
      // unclamped ratio above 1 would raise.
      return GetTangent(*element,
                        t <= kParameterTolerance ? 0 : std::clamp((target - length) / own, 0.0, 1.0));
    }
    length += own;
    last = &*element;
  }
  // Reached without an element when all of them have length 0.
  if (!last) throw misc::krException(0, L"Can't reach geometry with needed param");
  return GetTangent(*last, 1);
}

Tangent GetTangent(const Geometry& geometry, double t) {
  // Written as a negation so that NaN raises too.
  if (!(0 <= t && t <= 1)) throw misc::krRangeException<double>(0, 1, t);
  return VisitWith(geometry,
                   krOverloaded{
                       [](const Line& line) { return GetLineTangent(line); },
                       [&](const kr2dArc<double>& arc) { return GetArcTangent(arc, t); },
                       [&](const kr2dPolyLine<double>& polyline) { return GetPolyLineTangent(polyline, t); },
                       [&](const kr2dContour<double>& contour) { return GetContourTangent(contour, t); },
                       [](const kr2dPoint<double>& point) -> Tangent { ThrowNotImplemented<double>(point); },
                   });
}

}  // namespace

mathdef::krTVector2<double> kr2dGeometryTangentCalc<double>::GetDirection(const Geometry& geometry,
                                                                          double t) {
  return mathdef::krTVector2<double>(GetTangent(geometry, t).direction);
}

Line kr2dGeometryTangentCalc<double>::GetTangentLine(const Geometry& geometry, double t) {
  return GetTangent(geometry, t).line;
}

}  // namespace cadcam
