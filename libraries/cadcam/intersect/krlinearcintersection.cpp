/*
 * Solves line with line, line with arc and arc with arc, returning each common point with its
 * parameters on both curves. Where an arc takes part, IntersectAsPoint first deals with curves too
 * short to have a direction; then points on the full line or circle are computed, and those within
 * both curves are kept. Rounding is met by a second route: Refine where two estimates of a
 * crossing disagree, FindTouch where a line barely reaches an arc.
 */
#include "cadcam/intersect/krlinearcintersection.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <tuple>

#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/measure/krsegmentintersection.h"
#include "mathdef/krquadraticequation.h"

namespace cadcam::krIntersection {
namespace {

using namespace krGeometryEvaluator;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using Records = std::vector<IntersectionRecord>;

// The square of kPointTolerance, for comparison with squared distances.
constexpr double kSquaredTolerance = 1e-24;
constexpr double kEpsilon = std::numeric_limits<double>::epsilon();

bool IsWithin(double t) {
  return 0 <= t && t <= 1;
}

// The piece of a line within a hundredth of its length around t.
Line CutAround(const Line& line, double t) {
  return {GetPointFromParameter(line, std::max(0.0, t - 0.01)),
          GetPointFromParameter(line, std::min(t + 0.01, 1.0))};
}

double GetCrossingParameter(const Line& line, const Line& other) {
  return GetSegmentParameter(line.GetStartPoint(), line.GetEndPoint(), other.GetStartPoint(),
                             other.GetEndPoint());
}

// For estimates that contradict each other: the crossing of short pieces is better conditioned.
IntersectionRecord Refine(const Line& first, const Line& second, double t1, double t2, double squaredGap) {
  const double length1 = first.GetLength(), length2 = second.GetLength();
  // A line stays whole unless the other is at most a hundredth as long: with lengths 1000 and 5,
  // the first is cut to a piece of about 20 and the second is kept. Lines of similar length are
  // both cut if their estimates lie more than 1e-6 apart.
  bool keepFirst = length2 > 0.01 * length1, keepSecond = length1 > 0.01 * length2;
  if (keepFirst && keepSecond && squaredGap > 1e-12) keepFirst = keepSecond = false;
  const Line piece1 = keepFirst ? first : CutAround(first, t1);
  const Line piece2 = keepSecond ? second : CutAround(second, t2);
  const Point p = GetPointFromParameter(piece1, GetCrossingParameter(piece1, piece2));
  // Projected onto the whole lines, since the parameters must not refer to the pieces.
  return {GetProjectionPointParameter(first, p), GetProjectionPointParameter(second, p), p};
}

Records IntersectParallelLines(const Line& first, const Line& second) {
  const Point start1 = first.GetStartPoint(), end1 = first.GetEndPoint();
  const Point start2 = second.GetStartPoint(), end2 = second.GetEndPoint();
  // A line without length has only itself to offer.
  std::vector<Point> candidates = {start1, end1, start2, end2};
  if (start2 == end2) candidates = {start2};
  if (start1 == end1) candidates = {start1};
  Records records;
  // Projecting ignores how far a point lies off the line, so parallel lines that are apart must
  // have been turned away by LinesIntersect before. For lines along one axis from 0 to 4 and from
  // 2 to 6, the points 4 and 2 remain, with parameters (1, 0.5) and (0.5, 0).
  for (const Point& p : candidates) {
    const double t1 = GetProjectionPointParameter(first, p), t2 = GetProjectionPointParameter(second, p);
    if (IsWithin(t1) && IsWithin(t2)) records.push_back({t1, t2, p});
  }
  return records;
}

// The answer where one of the curves is a point, none otherwise.
std::optional<Records> IntersectAsPoint(const kr2dGeometry<double>& first,
                                        const kr2dGeometry<double>& second) {
  const bool isPoint1 = first.GetLength() <= kPointTolerance,
             isPoint2 = second.GetLength() <= kPointTolerance;
  // No value means that the caller has to go on; an empty list is already the answer that they do
  // not meet.
  if (!isPoint1 && !isPoint2) return std::nullopt;
  const Point p = (isPoint1 ? first : second).GetStartPoint();
  double t = 0;
  Point nearest = first.GetStartPoint();
  if (!isPoint1 || !isPoint2) {
    krMinSquaredDistance::CalculateToGeometry(p, isPoint1 ? second : first, t, nearest);
  }
  if (SquaredDistance(p, nearest) > kSquaredTolerance) return Records();
  return Records{{isPoint1 ? 0 : t, isPoint1 ? t : 0, p}};
}

// Where rounding decides whether a line that touches the arc meets it: the point nearest to the center.
Records FindTouch(const Line& line, const Arc& arc) {
  const Point p = GetProjectionPoint(line, arc.GetCenter());
  // The allowance is rounding error only: with coordinates up to 1000 it is about 2.2e-13.
  const double reach = std::max(GetLargestCoordinate(p), GetLargestCoordinate(arc.GetCenter())) * kEpsilon;
  double t, s;
  Point nearest;
  if (std::sqrt(krMinSquaredDistance::CalculateToLine(p, line, t, nearest)) > reach) return {};
  if (std::sqrt(krMinSquaredDistance::CalculateToArc(p, arc, s, nearest)) > reach) return {};
  return {{t, s, p}};
}

}  // namespace

void SwapParameters(Records& records) {
  for (IntersectionRecord& record : records) std::swap(record.first, record.second);
}

Records IntersectLines(const Line& first, const Line& second) {
  // This alone decides whether the lines meet; what follows only looks for the place.
  if (!LinesIntersect(first, second)) return {};
  const Point d1 = first.GetEndPoint() - first.GetStartPoint();
  const Point d2 = second.GetEndPoint() - second.GetStartPoint();
  if (d1.Cross(d2) == 0) return IntersectParallelLines(first, second);
  const double t1 = GetCrossingParameter(first, second), t2 = GetCrossingParameter(second, first);
  const Point p1 = first.GetStartPoint() + d1 * t1, p2 = second.GetStartPoint() + d2 * t2;
  const double squaredGap = SquaredDistance(p1, p2);
  if (squaredGap <= kSquaredTolerance) return {{t1, t2, p1}};
  // Each estimate lies on the line it was computed from. If just one of them also lies on the
  // other line, it is the better one; if both or neither do, this test cannot choose and Refine
  // computes anew.
  const bool isOnSecond = krMinSquaredDistance::IsPointOnGeometry(second, p1, kPointTolerance);
  const bool isOnFirst = krMinSquaredDistance::IsPointOnGeometry(first, p2, kPointTolerance);
  if (isOnSecond != isOnFirst) return {{t1, t2, isOnSecond ? p1 : p2}};
  return {Refine(first, second, t1, t2, squaredGap)};
}

Records IntersectLineArc(const Line& line, const Arc& arc) {
  if (const auto records = IntersectAsPoint(line, arc)) return *records;
  const Point fromCenter = line.GetStartPoint() - arc.GetCenter();
  const Point direction = line.GetEndPoint() - line.GetStartPoint();
  const double radius = arc.GetRadius();
  // From |start + t * direction - center| = radius, squared. A line from (-5, 0) to (5, 0) and a
  // circle of radius 3 about the origin give 100, -100 and 16, with the roots 0.2 and 0.8.
  // IntersectAsPoint has ruled out a direction of zero length.
  mathdef::krQuadraticEquation equation{direction.SquaredLength(), 2 * fromCenter.Dot(direction),
                                        fromCenter.SquaredLength() - radius * radius};
  double roots[2] = {0, 0};
  const mathdef::krQuadraticSolution solution = krSolveQuadraticEquation(equation, roots[0], roots[1]);
  // Two roots that rounding may have parted say less than the point between them.
  const double unit = kEpsilon * std::max(krScaleCalculator<double>::GetScale(line),
                                          krScaleCalculator<double>::GetScale(arc));
  // The length of the chord that the circle cuts from the line. The bound is the chord that a
  // circle larger by unit would cut from a tangent: for radius 1 and unit 2.2e-16 it is about
  // 4.2e-8, so a tiny error in the distance can part the roots that far.
  const double gap = line.GetLength() * (roots[0] - roots[1]);
  const bool areApart =
      solution == mathdef::krQuadraticSolution::TwoRoots && gap * gap >= 4 * unit * (2 * radius + unit);
  Records records;
  if (areApart || solution == mathdef::krQuadraticSolution::OneRoot) {
    for (const double t : roots) {
      if (!IsWithin(t)) continue;
      const Point p = GetPointFromParameter(line, t);
      const double s = GetProjectionPointParameter(arc, p);
      if (IsWithin(s)) records.push_back({t, s, p});
    }
  }
  return records.empty() ? FindTouch(line, arc) : records;
}

Records IntersectArcs(const Arc& first, const Arc& second) {
  if (const auto records = IntersectAsPoint(first, second)) return *records;
  // Always computed in the same order, so that the caller's order makes no difference.
  const auto getKey = [](const Arc& arc) {
    const Point center = arc.GetCenter();
    return std::tuple(center.y, center.x, arc.GetRadius(), arc.GetStartAngle(), arc.GetSweepAngle());
  };
  // The comparison is strict, so the inner call does not swap again, and arcs with equal keys go
  // on as they are.
  if (getKey(second) > getKey(first)) {
    Records records = IntersectArcs(second, first);
    SwapParameters(records);
    return records;
  }
  const Point center = first.GetCenter(), between = second.GetCenter() - center;
  const double r1 = first.GetRadius(), r2 = second.GetRadius(), distance = between.Length();
  const double tolerance = kPointTolerance * std::max(krScaleCalculator<double>::GetScale(first),
                                                      krScaleCalculator<double>::GetScale(second));
  // Circles apart, one inside the other, or about the same center. The last test also keeps the
  // division by distance below from failing.
  if (distance > r1 + r2 + tolerance || distance < std::abs(r1 - r2) - tolerance || distance <= tolerance) {
    return {};
  }
  const Point along = between / distance, across(-along.y, along.x);
  std::vector<Point> points;
  if (std::abs(distance - (r1 + r2)) <= tolerance) {
    points = {(center + along * r1 + (second.GetCenter() - along * r2)) * 0.5};
  } else {
    // Rounding must not carry the touching point of nearly equal circles away from them.
    const double foot = std::clamp((distance * distance + r1 * r1 - r2 * r2) / (2 * distance), -r1, r1);
    const double squaredHeight = r1 * r1 - foot * foot;
    const double height = squaredHeight <= kSquaredTolerance ? 0 : std::sqrt(squaredHeight);
    points = {center + along * foot + across * height, center + along * foot - across * height};
  }
  Records records;
  for (const Point& p : points) {
    const double t1 = GetProjectionPointParameter(first, p), t2 = GetProjectionPointParameter(second, p);
    if (IsWithin(t1) && IsWithin(t2)) records.push_back({t1, t2, p});
  }
  return records;
}

}  // namespace cadcam::krIntersection
