/*
 * Computes signed areas of arcs and contours, the positions of polyline points on a segment, and
 * the largest distance between the points of two polylines. GetContourSignedArea adds up triangles
 * over the chords and lets GetSegmentArea supply what lies between each arc and its chord.
 * GetMaxPointDistance first reduces both polylines to convex hulls and relies on the order in
 * which GetConvexHull returns the corners. The functions share no state.
 */
#include "cadcam/measure/krplanarmeasures.h"

#include <algorithm>
#include <cmath>

#include "cadcam/geometry/kr2dgeometryvisitorparam.h"
#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/measure/kr2dpolylinereduction.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;

// The corners of the convex hull, counter-clockwise, the leftmost one first.
std::vector<Point> GetConvexHull(std::vector<Point> points) {
  for (const Point& p : points) {
    // The limit keeps squares and cross products near 1e300, short of overflow. NaN fails the
    // comparison too and so raises.
    if (std::abs(p.x) + std::abs(p.y) < 1e150) continue;
    throw misc::krException(0, L"A point is not finite or too far away.");
  }
  std::sort(points.begin(), points.end());
  points.erase(std::unique(points.begin(), points.end()), points.end());
  if (points.size() < 3) return points;
  std::vector<Point> hull;
  // Drops corners until the last turn is to the left; points in line go as well: after (0,0),
  // (1,0), the point (2,0) gives a cross product of 0 and removes (1,0). The first "fixed" corners
  // stay.
  const auto add = [&](const Point& p, size_t fixed) {
    while (hull.size() > fixed && (hull.back() - hull.end()[-2]).Cross(p - hull.back()) <= 0) hull.pop_back();
    hull.push_back(p);
  };
  for (const Point& p : points) add(p, 1);
  const size_t lower = hull.size();
  // The rightmost point already ends the lower chain, so the way back starts one before it. It
  // arrives at the leftmost point again, which is then removed as a repeat.
  for (auto p = points.rbegin() + 1; p != points.rend(); ++p) add(*p, lower);
  hull.pop_back();
  return hull;
}

}  // namespace

double GetSegmentArea(const kr2dArc<double>& arc) {
  const double radius = arc.GetRadius(), sweep = arc.GetSweepAngle() * mathdef::kDegToRad;
  // Sector and triangle of a flat arc are huge and nearly equal: there a series gives what is left.
  if (std::abs(sweep) < 0.1) {
    const double square = sweep * sweep;
    // The area is r^2 (sweep - sin(sweep)) / 2, whose series starts with r^2 sweep^3 / 12: radius
    // 1 and sweep 0.06 give about 1.8e-5. The odd power keeps the sign of the turn.
    return radius * sweep * radius * square / 12 * (1 - square / 20 * (1 - square / 42 * (1 - square / 72)));
  }
  const Point start = arc.GetStartPoint() - arc.GetCenter(), end = arc.GetEndPoint() - arc.GetCenter();
  return (radius * radius * sweep - start.Cross(end)) / 2;
}

double GetContourSignedArea(std::span<const kr2dContour<double>::Element> elements) {
  double area = 0;
  kr2dArcOrLineConstVisitor<double> visitor;
  for (const auto& element : elements) {
    std::as_const(*element).AcceptVisitor(visitor);
    const Point start = element->GetStartPoint(), end = element->GetEndPoint();
    // Twice the triangle between the origin and the chord. Over a closed run the parts outside
    // cancel, so the position of the origin does not matter.
    area += start.Cross(end) / 2;
    if (visitor.arc) area += GetSegmentArea(*visitor.arc);
  }
  return area;
}

void GetPointParametersOnSegment(const Point& a, const Point& b, const kr2dPolyLine<double>& polyline,
                                 std::vector<double>& parameters) {
  if (polyline.GetPoints().empty()) return;
  const kr2dBoundingBox<double> box = polyline.GetBoundingBox();
  kr2dBoundingBox<double> segment;
  segment.SetFromCorners(a, b);
  // Rounding grows with the coordinates, and so does the tolerance: 1e-9 for coordinates around
  // 1000.
  const double tolerance = 1e-12 * std::max(GetLargestCoordinate(box), GetLargestCoordinate(segment));
  if (segment.min.x - tolerance > box.max.x || segment.max.x + tolerance < box.min.x ||
      segment.min.y - tolerance > box.max.y || segment.max.y + tolerance < box.min.y) {
    return;
  }
  const double squaredLength = SquaredDistance(a, b);
  for (const Point& p : polyline.GetPoints()) {
    if (kr2dPolyLineUtils::DistanceToSegment(p, a, b) > tolerance) continue;
    parameters.push_back(squaredLength == 0 ? 0 : (p - a).Dot(b - a) / squaredLength);
  }
}

double GetMaxPointDistance(const kr2dPolyLine<double>& first, const kr2dPolyLine<double>& second) {
  const std::vector<Point> a = GetConvexHull(first.GetPoints()), b = GetConvexHull(second.GetPoints());
  if (a.empty() || b.empty()) return 0;
  // The differences of all pairs fill a convex polygon. Its corners come up when both hulls are run round
  // together, in the order of their sides' directions: a from its leftmost corner, b from its rightmost.
  const size_t firstOfB = static_cast<size_t>(std::max_element(b.begin(), b.end()) - b.begin());
  const auto getA = [&](size_t i) { return a[i % a.size()]; };
  const auto getB = [&](size_t j) { return b[(firstOfB + j) % b.size()]; };
  double largest = 0;
  for (size_t i = 0, j = 0;;) {
    largest = std::max(largest, SquaredDistance(getA(i), getB(j)));
    const bool isEndOfA = i == a.size(), isEndOfB = j == b.size();
    if (isEndOfA && isEndOfB) break;
    // Compares a's next side with b's next side reversed. The one that comes first in direction
    // moves on, parallel ones move together, and a hull that is back at its first corner waits for
    // the other.
    const double turn = isEndOfA ? -1 : isEndOfB ? 1 : (getA(i + 1) - getA(i)).Cross(getB(j) - getB(j + 1));
    if (turn >= 0) ++i;
    if (turn <= 0) ++j;
  }
  return std::sqrt(largest);
}

}  // namespace cadcam
