/*
 * Thins out polylines in two ways. One walks along the points and drops those too close to the
 * last kept one. The other splits the polyline again and again at the point farthest from the
 * segment between two kept points, until what remains lies within the tolerance. Both keep the
 * ends of open polylines; closed ones get extra care at their start.
 */
#include "cadcam/measure/kr2dpolylinereduction.h"

#include <algorithm>
#include <utility>

#include "cadcam/measure/krminsquareddistance.h"

namespace cadcam::kr2dPolyLineUtils {
namespace {

using PolyLine = kr2dPolyLine<double>;
using Point = krTPoint2d<double>;

// The one between two points that lies farthest from the segment between them; the first of equal ones.
std::pair<size_t, double> FindFarthest(const std::vector<Point>& points, size_t first, size_t last) {
  // Starting below 0 lets a point at distance 0 win too, so the index stays at the first only if
  // no distance compares as greater, as with NaN.
  std::pair<size_t, double> farthest(first, -1);
  for (size_t i = first + 1; i < last; ++i) {
    const double distance = DistanceToSegment(points[i], points[first], points[last]);
    if (distance > farthest.second) farthest = {i, distance};
  }
  return farthest;
}

std::vector<bool> SelectPoints(const std::vector<Point>& points, double tolerance) {
  std::vector<bool> isKept(points.size());
  isKept.front() = isKept.back() = true;
  // A list of open ranges replaces recursion, so long polylines can't exhaust the stack. Both ends
  // of a range are already kept. There must be at least one point, which the caller ensures.
  std::vector<std::pair<size_t, size_t>> ranges{{0, points.size() - 1}};
  while (!ranges.empty()) {
    const auto [first, last] = ranges.back();
    ranges.pop_back();
    if (last - first < 2) continue;
    const auto [index, distance] = FindFarthest(points, first, last);
    const bool hasNoDistances = index == first;  // points that aren't finite
    if (distance < tolerance || hasNoDistances) continue;
    isKept[index] = true;
    ranges.emplace_back(first, index);
    ranges.emplace_back(index, last);
  }
  return isKept;
}

}  // namespace

PolyLine RemoveShortSegments(const PolyLine& polyline, double minimumDistance) {
  const std::vector<Point>& points = polyline.GetPoints();
  if (points.size() < 3) return polyline;
  PolyLine result({points[0]});
  bool isKept = false;
  for (size_t i = 1; i < points.size(); ++i) {
    // Measured from the last kept point, so short steps add up: of x = 0, 0.4, 0.8 and 1.2 with a
    // minimum of 1, the points 0 and 1.2 stay.
    isKept = Distance(result.GetPoints().back(), points[i]) >= minimumDistance;
    if (isKept) result.AddPoint(points[i]);
  }
  if (!isKept) {
    // The last point replaces the one kept before it: 0, 1, 1.5 with a minimum of 1 becomes 0,
    // 1.5. The first point is never replaced.
    if (result.GetPoints().size() > 1) result.GetPoints().pop_back();
    result.AddPoint(points.back());
  }
  return result;
}

void RemoveShortSegments(std::vector<PolyLine>& polylines, double minimumDistance) {
  std::vector<PolyLine> result;
  for (const PolyLine& source : polylines) {
    if (source.GetPoints().empty()) continue;
    PolyLine polyline = source;
    bool isClosed = polyline.IsClosed();
    if (!isClosed && Distance(polyline.GetStartPoint(), polyline.GetEndPoint()) <= minimumDistance) {
      isClosed = true;
      // The nearly equal end goes first, as closing adds the exact start point again below.
      polyline.GetPoints().pop_back();
    }
    polyline = RemoveShortSegments(polyline, minimumDistance);
    if (isClosed) {
      if (polyline.GetPoints().size() < 2) continue;
      polyline.Close();
    }
    result.push_back(std::move(polyline));
  }
  polylines = std::move(result);
}

PolyLine Simplify(const PolyLine& polyline, double tolerance) {
  const std::vector<Point>& points = polyline.GetPoints();
  if (points.size() < 3) return polyline;
  std::vector<bool> isKept = SelectPoints(points, tolerance);

  PolyLine result;
  if (polyline.IsClosed()) {
    // The start is a point like any other.
    const size_t last = points.size() - 1;
    // Looks for the kept neighbours on both sides of the start. If there are none, next ends up
    // behind previous and the start stays.
    size_t next = 1, previous = last - 1;
    while (next < last && !isKept[next]) ++next;
    while (previous > 0 && !isKept[previous]) --previous;
    if (next < previous && DistanceToSegment(points[0], points[next], points[previous]) < tolerance) {
      isKept.front() = isKept.back() = false;
      // The last kept point now also comes first, so the result is closed again. A square that
      // starts at the middle of a side then starts at the corner before it.
      result.AddPoint(points[previous]);
    }
  }
  for (size_t i = 0; i < points.size(); ++i) {
    if (isKept[i]) result.AddPoint(points[i]);
  }
  // Three points with equal ends only run there and back, so one segment is enough.
  if (result.GetPoints().size() == 3 && result.IsClosed()) result.GetPoints().pop_back();
  return result;
}

double DistanceToSegment(const Point& point, const Point& start, const Point& end) {
  return std::sqrt(krMinSquaredDistance::PointToSegment2d(point, start, end));
}

}  // namespace cadcam::kr2dPolyLineUtils
