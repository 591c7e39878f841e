/*
 * Finds squared distances between points, segments and planar curves, and on request the nearest
 * places with their parameters. VisitWith picks the search for each kind of curve: in FindNearest
 * when the place is wanted, in the short CalculateToGeometry when the distance is enough. Contours
 * recurse into their elements, which may be polylines or contours themselves. For such chains the
 * position within the nearest piece is turned into a share of the whole length, the parameter that
 * krGeometryEvaluator uses. Results stay squared, so callers take the root.
 */
#include "cadcam/measure/krminsquareddistance.h"

#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krgeometryutils.h"
#include "cadcam/measure/krsegmentintersection.h"
#include "mathdef/krangles.h"

namespace cadcam::krMinSquaredDistance {
namespace {

constexpr double kFar = 1e308;

[[noreturn]] void ThrowEmpty(const wchar_t* text) {
  throw misc::krException(0, misc::krstring(L"cadcam::krMinSquaredDistance::CalculateToGeometry: ") + text);
}

// The place on a curve that is nearest to a point.
struct Nearest {
  double squaredDistance, t;
  Point2d point;
};

// The squared distance from the arc, and where on it the nearest point lies.
double FindOnArc(const Point2d& p, const kr2dArc<double>& arc, double& t) {
  t = 0;
  const double size = std::abs(arc.GetSweepAngle());
  // A sweep this small counts as a point; dividing by it below would make t meaningless.
  if (size <= 1e-12) return SquaredDistance(arc.GetStartPoint(), p);
  const Point2d fromCenter = p - arc.GetCenter();
  double turn = mathdef::GetPolarAngleDeg(fromCenter) - arc.GetStartAngle();
  if (arc.IsClockwise()) turn = -turn;
  mathdef::NormalizeAngle360(turn);
  if (turn <= size + 1e-12) {
    // For a half circle of radius 2 around the origin from (2, 0) through (0, 2), the point (0, 5)
    // gives a turn of 90, t = 0.5 and a gap of -3, hence 9. The minimum takes back the 1e-12
    // allowed above.
    t = std::min(turn / size, 1.0);
    const double gap = arc.GetRadius() - fromCenter.Length();
    return gap * gap;
  }
  const double toStart = SquaredDistance(arc.GetStartPoint(), p),
               toEnd = SquaredDistance(arc.GetEndPoint(), p);
  // Outside the sweep one of the ends is nearest. When both are equally far, the end wins with t =
  // 1.
  if (toEnd > toStart) return toStart;
  t = 1;
  return toEnd;
}

template <class PolyLine, class Point>
double FindOnPolyLine(const Point& p, const PolyLine& polyline, size_t& segment, double& t, Point& nearest) {
  const std::vector<Point>& points = polyline.GetPoints();
  if (points.empty()) ThrowEmpty(L"Impossible to calculate distance to epmty polyline");
  // Set before the search, so that the outputs are also defined for a single point and when no
  // segment comes out below kFar.
  segment = 0;
  t = 0;
  nearest = points[0];
  if (points.size() == 1) return SquaredDistance(points[0], p);
  double best = kFar;
  for (size_t i = 1; i < points.size(); ++i) {
    double position;
    Point foot;
    const double distance = detail_::PointToSegment(p, points[i - 1], points[i], position, foot);
    // Written as a negation so that a NaN is passed over too; of equals the first stays.
    if (!(distance < best)) continue;
    best = distance;
    segment = i - 1;
    t = position;
    nearest = foot;
  }
  return best;
}

// The parameter on the whole polyline of a position within one of its segments.
double GetWholeParameter(const kr2dPolyLine<double>& polyline, size_t segment, double t) {
  const std::vector<Point2d>& points = polyline.GetPoints();
  double before = 0, length = 0;
  for (size_t i = 1; i < points.size(); ++i) {
    const double own = Distance(points[i - 1], points[i]);
    if (i - 1 == segment) before = length + own * t;
    length += own;
  }
  return length > 0 ? before / length : 0;
}

// Declared ahead because FindOnContour and FindNearest call each other.
Nearest FindNearest(const Point2d& p, const kr2dGeometry<double>& geometry);

Nearest FindOnContour(const Point2d& p, const kr2dContour<double>& contour) {
  Nearest best{kFar, 0, contour.GetStartPoint()};
  double before = 0, length = 0;
  for (const auto& element : contour.GetElements()) {
    const Nearest nearest = FindNearest(p, *element);
    const double own = element->GetLength();
    if (nearest.squaredDistance < best.squaredDistance) {
      best = nearest;
      // nearest.t is a share of the element, whatever its kind, so the element's length turns it
      // into a length along the contour. The division has to wait until the whole length is known.
      before = length + own * nearest.t;
    }
    length += own;
  }
  best.t = length > 0 ? before / length : 0;
  return best;
}

Nearest FindNearest(const Point2d& p, const kr2dGeometry<double>& geometry) {
  Nearest nearest{};
  VisitWith(
      geometry,
      krOverloaded{
          [&](const kr2dPoint<double>& point) { nearest = {SquaredDistance<Point2d>(point, p), 0, point}; },
          [&](const kr2dLine<double>& line) {
            nearest.squaredDistance = CalculateToLine(p, line, nearest.t, nearest.point);
          },
          [&](const kr2dArc<double>& arc) {
            nearest.squaredDistance = CalculateToArc(p, arc, nearest.t, nearest.point);
          },
          [&](const kr2dPolyLine<double>& polyline) {
            size_t segment;
            nearest.squaredDistance = CalculateToGeometry(p, polyline, segment, nearest.t, nearest.point);
            // The search answers within one segment, but a contour that holds this polyline needs
            // the share of all of it.
            nearest.t = GetWholeParameter(polyline, segment, nearest.t);
          },
          [&](const kr2dContour<double>& contour) { nearest = FindOnContour(p, contour); },
      });
  return nearest;
}

}  // namespace

double CalculateToLine(const Point2d& p, const kr2dLine<double>& line, double& t, Point2d& nearest) {
  return PointToSegment2d(p, line.GetStartPoint(), line.GetEndPoint(), t, nearest);
}
double CalculateToLine(const Point2d& p, const kr2dLine<double>& line) {
  double t;
  Point2d nearest;
  return CalculateToLine(p, line, t, nearest);
}
double CalculateTo3dLine(const Point3d& p, const kr3dLine<double>& line, double& t, Point3d& nearest) {
  return PointToSegment3d(p, line.GetStartPoint(), line.GetEndPoint(), t, nearest);
}
double CalculateTo3dLine(const Point3d& p, const kr3dLine<double>& line) {
  double t;
  Point3d nearest;
  return CalculateTo3dLine(p, line, t, nearest);
}

double CalculateToArc(const Point2d& p, const kr2dArc<double>& arc) {
  double t;
  return FindOnArc(p, arc, t);
}
double CalculateToArc(const Point2d& p, const kr2dArc<double>& arc, double& t, Point2d& nearest) {
  const double distance = FindOnArc(p, arc, t);
  // With t between 0 and 1 the evaluator doesn't raise, not even for an arc of no length.
  nearest = krGeometryEvaluator::GetPointFromParameter(arc, t);
  return distance;
}

double CalculateToGeometry(const Point2d& p, const kr2dGeometry<double>& geometry) {
  return VisitWith(geometry,
                   krOverloaded{
                       [&](const kr2dPoint<double>& point) { return SquaredDistance<Point2d>(point, p); },
                       [&](const kr2dLine<double>& line) { return CalculateToLine(p, line); },
                       [&](const kr2dArc<double>& arc) { return CalculateToArc(p, arc); },
                       [&](const kr2dPolyLine<double>& polyline) {
                         size_t segment;
                         double t;
                         Point2d nearest;
                         return CalculateToGeometry(p, polyline, segment, t, nearest);
                       },
                       [&](const kr2dContour<double>& contour) {
                         // An empty contour raises number 2229 here, whereas the overload for
                         // contours, called directly, raises a text of its own.
                         if (contour.GetElements().empty()) throw krcadcamException(2229);
                         // The static type of contour selects that overload; through a
                         // kr2dGeometry reference this function would call itself without end.
                         return CalculateToGeometry(p, contour);
                       },
                   });
}
double CalculateToGeometry(const Point2d& p, const kr2dGeometry<double>& geometry, double& t,
                           Point2d& nearest) {
  const Nearest found = FindNearest(p, geometry);
  t = found.t;
  nearest = found.point;
  return found.squaredDistance;
}

double CalculateToGeometry(const Point2d& p, const kr2dContour<double>& contour) {
  if (contour.GetElements().empty()) ThrowEmpty(L"Impossible to calculate distance to empty contour");
  double best = kFar;
  for (const auto& element : contour.GetElements()) best = std::min(best, CalculateToGeometry(p, *element));
  return best;
}

double CalculateToGeometry(const Point2d& p, const kr2dPolyLine<double>& polyline, size_t& segment, double& t,
                           Point2d& nearest) {
  return FindOnPolyLine(p, polyline, segment, t, nearest);
}
double CalculateToGeometry(const Point3d& p, const kr3dPolyLine<double>& polyline, size_t& segment, double& t,
                           Point3d& nearest) {
  return FindOnPolyLine(p, polyline, segment, t, nearest);
}

bool IsPointOnGeometry(const kr2dGeometry<double>& geometry, const Point2d& p, double tolerance) {
  // The reach grows with the point's coordinates: at 5000 it is at least 5e-9, even when a smaller
  // tolerance is given.
  double reach = std::max(tolerance, 1e-12 * std::max(1.0, GetLargestCoordinate(p)));
  // The points of a flat arc are no more exact than its distant center.
  if (krGeometryUtils::IsArc(geometry)) {
    reach = std::max(reach, 1e-15 * krScaleCalculator<double>::GetScale(geometry));
  }
  return CalculateToGeometry(p, geometry) <= reach * reach;
}

double CalculateLineToLine(const kr2dLine<double>& first, const kr2dLine<double>& second) {
  // Crossing segments must be caught first: (0, 0) to (2, 0) and (1, -1) to (1, 1) meet, yet each
  // end is 1 away from the other segment. If they don't meet, one of the two nearest points is an
  // end, so four tests are enough.
  if (krIntersection::LinesIntersect(first, second)) return 0;
  return std::min(
      {CalculateToLine(first.GetEndPoint(), second), CalculateToLine(first.GetStartPoint(), second),
       CalculateToLine(second.GetEndPoint(), first), CalculateToLine(second.GetStartPoint(), first)});
}

double Calculate3dLineTo3dLine(const kr3dLine<double>& first, const kr3dLine<double>& second,
                               Point3d& onFirst, Point3d& onSecond) {
  const Point3d p0 = first.GetStartPoint(), p1 = first.GetEndPoint();
  const Point3d q0 = second.GetStartPoint(), q1 = second.GetEndPoint();
  const Point3d u = p1 - p0, v = q1 - q0, normal = u.Cross(v);
  const double size = normal.SquaredLength();
  // Parallel is a matter of the angle, whatever the lengths: within 1e-12 the ends tell the distance.
  if (size > 1e-24 * u.SquaredLength() * v.SquaredLength()) {
    // The place on the first line that is nearest to the second. For (0, 0, 0) to (2, 0, 0) and
    // (1, -1, 3) to (1, 1, 3) it is 8 / 16 = 0.5, and the squared distance becomes 9.
    const double s = v.Cross(p0 - q0).Dot(normal) / size;
    // Measured from the point on the first: at small angles both parameters are rough.
    double t;
    onFirst = p0 + u * s;
    const double distance = CalculateTo3dLine(onFirst, second, t, onSecond);
    // A t of exactly 0 or 1 can mean that the foot was held back at an end. The nearest pair may
    // then lie elsewhere, and the tests of the four ends decide.
    if (0 <= s && s <= 1 && 0 < t && t < 1) return distance;
  }
  double best = kFar;
  // Writes the outputs only for a nearer pair, which also replaces what the attempt above left in
  // them.
  const auto tryEnd = [&](const Point3d& end, const kr3dLine<double>& line, Point3d& atEnd, Point3d& onLine) {
    double t;
    Point3d foot;
    const double distance = CalculateTo3dLine(end, line, t, foot);
    if (!(distance < best)) return;
    best = distance;
    atEnd = end;
    onLine = foot;
  };
  tryEnd(p0, second, onFirst, onSecond);
  tryEnd(p1, second, onFirst, onSecond);
  // The outputs trade places, as the end now belongs to the second segment.
  tryEnd(q0, first, onSecond, onFirst);
  tryEnd(q1, first, onSecond, onFirst);
  return best;
}
double Calculate3dLineTo3dLine(const kr3dLine<double>& first, const kr3dLine<double>& second) {
  Point3d onFirst, onSecond;
  return Calculate3dLineTo3dLine(first, second, onFirst, onSecond);
}

}  // namespace cadcam::krMinSquaredDistance
