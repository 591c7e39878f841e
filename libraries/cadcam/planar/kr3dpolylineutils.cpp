/*
 * Converts between parameters, lengths and points of a polyline in space, and cuts or restarts it
 * at a parameter. GetPointAtParameter does the interpolation that the length, restart and split
 * functions build on. Tests written as !(t > 0) also send NaN to the start.
 */
#include "cadcam/planar/kr3dpolylineutils.h"

#include <algorithm>
#include <cmath>

#include "cadcam/measure/krminsquareddistance.h"

namespace cadcam::kr3dPolyLineUtils {
namespace {

// Subtracts after the conversion to double, so an empty polyline gives -1 and not a huge unsigned
// number.
double GetLastParameter(const PolyLine& polyline) {
  return static_cast<double>(polyline.GetPoints().size()) - 1;
}

}  // namespace

Point GetPointAtParameter(const PolyLine& polyline, double t) {
  if (!(t > 0)) return polyline.GetStartPoint();
  if (t >= GetLastParameter(polyline)) return polyline.GetEndPoint();
  const auto next = static_cast<size_t>(std::ceil(t));
  // The weight of the point before: t = 2.25 gives next = 3 and back = 0.75, so a quarter of point
  // 3 and three quarters of point 2. A whole t gives back = 0.
  const double back = std::ceil(t) - t;
  const auto& points = polyline.GetPoints();
  return (1 - back) * points[next] + back * points[next - 1];
}

double GetLengthAtParameter(const PolyLine& polyline, double t) {
  if (!(t > 0)) return 0;
  if (t >= GetLastParameter(polyline)) return polyline.GetLength();
  const auto& points = polyline.GetPoints();
  const auto last = static_cast<size_t>(t);
  double length = Distance(points[last], GetPointAtParameter(polyline, t));
  for (size_t i = 0; i < last; ++i) length += Distance(points[i], points[i + 1]);
  return length;
}

double GetParameterAtLength(const PolyLine& polyline, double length) {
  if (!(length > 0)) return 0;
  const auto& points = polyline.GetPoints();
  for (size_t i = 1; i < points.size(); ++i) {
    const double segment = Distance(points[i - 1], points[i]);
    // With segments of 3 and 4, a length of 5 leaves 2 for the second one and gives 1 + 2 / 4 =
    // 1.5. The strict comparison passes over segments without length, so there is no division by
    // zero.
    if (length < segment) return static_cast<double>(i - 1) + length / segment;
    length -= segment;
  }
  return std::max(0.0, GetLastParameter(polyline));
}

double GetClosestParameter(const PolyLine& polyline, const Point& point) {
  if (polyline.GetPoints().empty()) return 0;
  size_t segment;
  double t;
  Point nearest;
  krMinSquaredDistance::CalculateToGeometry(point, polyline, segment, t, nearest);
  return static_cast<double>(segment) + t;
}

PolyLine::Iterator InsertPoint(PolyLine& polyline, PolyLine::Iterator position, const Point& point) {
  auto& points = polyline.GetPoints();
  // Compares squares, hence 1e-24 for a distance of 1e-12. The point before wins if both
  // neighbours are that close.
  if (position != points.begin() && SquaredDistance(position[-1], point) <= 1e-24) return position - 1;
  if (position != points.end() && SquaredDistance(*position, point) <= 1e-24) return position;
  return points.insert(position, point);
}

void SetBeginAtParameter(double t, PolyLine& polyline) {
  const double last = GetLastParameter(polyline);
  if (!(t > 0 && t < last + 1)) return;
  // An open polyline raises here, before a point is inserted.
  polyline.SetBegin(polyline.GetPoints().begin());
  // Values between the last point and last + 1 count as the last point.
  const double inside = std::min(t, last);
  const auto next = polyline.GetPoints().begin() + static_cast<std::ptrdiff_t>(std::ceil(inside));
  polyline.SetBegin(InsertPoint(polyline, next, GetPointAtParameter(polyline, inside)));
}

std::pair<PolyLine, PolyLine> SplitAtParameter(const PolyLine& polyline, double t) {
  const double last = GetLastParameter(polyline);
  if (!(t > 0)) return {PolyLine(), polyline};
  // An empty polyline has last + 1 = 0 and returns here at the latest, so there is a point to
  // interpolate below.
  if (t >= last + 1) return {polyline, PolyLine()};
  const double inside = std::min(t, last);
  // Of four points, t = 1.5 gives next = 2: points 0 and 1 go before the cut, 2 and 3 after it.
  const auto next = static_cast<size_t>(std::ceil(inside));
  const Point point = GetPointAtParameter(polyline, inside);
  PolyLine first, second({point});
  for (size_t i = 0; i < next; ++i) first.AddPoint(polyline.GetPoints()[i]);
  first.AddPoint(point);
  for (size_t i = next; i < polyline.GetPoints().size(); ++i) second.AddPoint(polyline.GetPoints()[i]);
  return {first, second};
}

}  // namespace cadcam::kr3dPolyLineUtils
