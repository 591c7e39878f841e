/*
 * Finds where infinite lines meet by means of cross products, and tests a line in space against a
 * triangle. GetLinesIntersectionParameters tells three cases apart: a cross product of exactly 0,
 * a tiny one that goes to MeetAlmostParallel, and the ordinary one. GetLinesIntersectionPoint
 * builds on it and places the point on the first line.
 */
#include "cadcam/measure/krinfinitelines.h"

#include "cadcam/measure/krgeometryevaluator.h"

namespace cadcam::krIntersection {
namespace {

using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;

constexpr double kParallelTolerance = 1e-12;

bool MeetAlmostParallel(const Point& d1, const Point& d2, const Point& between, double& t1, double& t2) {
  // Seen along the first line: the second is cut where it has no distance from it.
  const Point along = d1.Normalized();
  const double approach = along.Cross(d2);
  if (approach == 0) return false;
  t2 = -along.Cross(between) / approach;
  // Follows from t2 as the position of the meeting point along the first line, so both parameters
  // describe the same place.
  t1 = along.Dot(between + d2 * t2) / along.Dot(d1);
  return true;
}

}  // namespace

bool GetLinesIntersectionParameters(const Line& first, const Line& second, double& t1, double& t2) {
  const Point d1 = first.GetEndPoint() - first.GetStartPoint();
  const Point d2 = second.GetEndPoint() - second.GetStartPoint();
  const Point between = second.GetStartPoint() - first.GetStartPoint();
  const double denominator = d2.Cross(d1);
  if (denominator == 0) {
    const bool isPoint1 = d1 == Point(), isPoint2 = d2 == Point();
    // Two points meet only when they are equal. Otherwise the step between the starts must run
    // along the segment that has a length.
    if (isPoint1 && isPoint2 ? between != Point() : (isPoint1 ? d2 : d1).Cross(between) != 0) return false;
    t1 = isPoint2 ? krGeometryEvaluator::GetProjectionPointParameter(first, second.GetStartPoint()) : 0;
    t2 = isPoint1 ? krGeometryEvaluator::GetProjectionPointParameter(second, first.GetStartPoint()) : 0;
    return true;
  }
  // The limit is absolute, so short segments come here at any angle: two of length 1e-6 at right
  // angles give 1e-12.
  if (std::abs(denominator) <= 1e-11) return MeetAlmostParallel(d1, d2, between, t1, t2);
  // For (0, 0) to (2, 0) and (1, -1) to (1, 1) the denominator is -4 and both numerators are -2,
  // so both parameters are 0.5.
  t1 = d2.Cross(between) / denominator;
  t2 = d1.Cross(between) / denominator;
  return true;
}

bool GetLinesIntersectionPoint(const Line& first, const Line& second, Point& point) {
  double t1, t2;
  if (!GetLinesIntersectionParameters(first, second, t1, t2)) return false;
  point = first.GetStartPoint() + (first.GetEndPoint() - first.GetStartPoint()) * t1;
  return true;
}

bool LineIntersectsTriangle(const krTPoint3d<double>& origin, const krTPoint3d<double>& direction,
                            const krTPoint3d<double>& p0, const krTPoint3d<double>& p1,
                            const krTPoint3d<double>& p2) {
  const krTPoint3d<double> u = p1 - p0, v = p2 - p0, normal = u.Cross(v);
  const double steepness = direction.Dot(normal);
  // A direction or a triangle of no size ends here too, since both sides are then 0.
  if (std::abs(steepness) <= kParallelTolerance * direction.Length() * normal.Length()) return false;
  const krTPoint3d<double> w = origin + direction * ((p0 - origin).Dot(normal) / steepness) - p0;
  const double uu = u.Dot(u), vv = v.Dot(v), uv = u.Dot(v), wu = w.Dot(u), wv = w.Dot(v);
  const double determinant = uv * uv - uu * vv;
  if (std::abs(determinant) <= kParallelTolerance * uu * vv) return false;
  // Splits the hit, seen from p0, into s times u plus r times v. With unit sides at right angles,
  // a hit at (0.25, 0.25) sums to 0.5 and is inside; (1, 1) sums to 2 and is not.
  const double s = (wv * uv - wu * vv) / determinant, r = (wu * uv - wv * uu) / determinant;
  return s >= -kParallelTolerance && r >= -kParallelTolerance && s + r <= 1 + kParallelTolerance;
}

}  // namespace cadcam::krIntersection
