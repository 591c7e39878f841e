#include "meshtools/slicing/krcontourprimitiveindicesfinder.h"

#include <algorithm>
#include <cmath>

namespace meshtools {
namespace {

using Point2d = cadcam::krTPoint2d<double>;
using Point = krContourPrimitiveIndicesFinder::Point;

// A difference of heights up to this counts as none.
constexpr double kLevel = 1e-12;

bool IsDescending(const Point2d& from, const Point2d& to) {
  if (to.y >= from.y) return false;
  if (to.y < from.y) return true;
  throw misc::krException(
      0,
      L"meshtools::krMonotonic2dPolylineSplitter::DetermineLineMonotony: Unexpected case: "
      L"could not determine direction of line segment");
}

double DotAcrossAxis(const Point& a, const Point& b) {
  return a.x * b.x + a.y * b.y;
}

// Where start + s * way goes through a cone: at the place where it comes nearer to the axis than the cone, or
// where it gets farther away. The cone has this radius at the height of the start.
double CutCone(const Point& start, const Point& way, double radius, double slope, bool entersAxisSide) {
  const double growth = slope * way.z;
  const double a = DotAcrossAxis(way, way) - growth * growth;
  const double b = DotAcrossAxis(start, way) - growth * radius;
  const double c = DotAcrossAxis(start, start) - radius * radius;
  // At the place the derivative of a * s^2 + 2 * b * s + c is twice this. Of the two forms of each solution
  // one has no difference of nearly equal numbers.
  const double rate = std::sqrt(b * b - a * c) * (entersAxisSide ? -1 : 1);
  return (rate < 0) == (b > 0) ? (rate - b) / a : c / (-b - rate);
}

}  // namespace

std::vector<krMonotonicPiece> krMonotonic2dPolylineSplitter::Split(
    const cadcam::kr2dPolyLine<double>& profile) {
  const std::vector<Point2d>& points = profile.GetPoints();
  if (points.size() < 2) {
    throw misc::krException(
        0, L"meshtools::krMonotonic2dPolylineSplitter::Split: Given Polyline has no segments");
  }
  std::vector<krMonotonicPiece> pieces;
  for (size_t i = 1; i < points.size(); ++i) {
    const bool isDescending = IsDescending(points[i - 1], points[i]);
    if (pieces.empty() || pieces.back().isDescending != isDescending) {
      pieces.push_back({{points[i - 1]}, isDescending});
    }
    pieces.back().points.push_back(points[i]);
  }
  return pieces;
}

krContourPrimitiveIndicesFinder::VertexInfo krContourPrimitiveIndicesFinder::ClassifyPoint(
    const Point& point) const {
  const std::vector<Point2d>& points = piece_.points;
  const double radius = std::hypot(point.x, point.y);
  const auto at = std::partition_point(points.begin(), points.end(), [&](const Point2d& p) {
    return piece_.isDescending ? p.y > point.z : p.y < point.z;
  });
  const bool isOnPoint = at != points.end() && at->y == point.z;
  const auto index = at - points.begin() - (isOnPoint ? 0 : 1);
  const auto last = static_cast<std::ptrdiff_t>(points.size()) - 2;
  const auto segment = static_cast<uint32_t>(std::clamp<std::ptrdiff_t>(index, 0, last));

  // At the height of level segments the radius decides; a piece without other segments has no radius to tell.
  if (isOnPoint && at + 1 != points.end() && at[1].y == at->y && points.front().y != points.back().y) {
    double largest = at->x;
    for (auto next = at + 1; next != points.end() && next->y == at->y; ++next)
      largest = std::max(largest, next->x);
    return {segment, radius <= largest};
  }
  return {segment, IsOnAxisSide(segment, radius, point.z)};
}

bool krContourPrimitiveIndicesFinder::IsOnAxisSide(uint32_t segment, double radius, double height) const {
  const Point2d &start = piece_.points[segment], way = piece_.points[segment + 1] - start;
  const double side = way.Cross(Point2d(radius, height) - start);
  return piece_.isDescending ? side <= 0 : side >= 0;
}

std::optional<krContourPrimitiveIndicesFinder::CutPointResult> krContourPrimitiveIndicesFinder::FindCutPoint(
    const Point& start, const VertexInfo& startInfo, const Point& end, const VertexInfo& endInfo) const {
  const auto [first, last] = std::minmax(startInfo.segment, endInfo.segment);
  // The second round finds what rounding has moved out of all segments.
  for (const double slack : {0.0, 1e-9}) {
    for (uint32_t segment = first; segment <= last; ++segment) {
      const std::optional<double> part = CutSegment(segment, start, end, endInfo.isOnAxisSide, slack);
      if (part) return CutPointResult{*part, segment};
    }
  }
  return std::nullopt;
}

double krContourPrimitiveIndicesFinder::FindCutPart(uint32_t segment, const Point& start, const Point& end,
                                                    const std::pair<double, double>& range,
                                                    bool entersAxisSide) const {
  auto [from, to] = range;
  const double part = CutSurface(segment, start, end, entersAxisSide);
  if (part >= from && part <= to) return part;
  // Rounding has moved it out, or left no solution.
  for (int i = 0; i < 50; ++i) {
    const double middle = (from + to) / 2;
    const Point point = start + (end - start) * middle;
    const bool isOnAxisSide = IsOnAxisSide(segment, std::hypot(point.x, point.y), point.z);
    (isOnAxisSide == entersAxisSide ? to : from) = middle;
  }
  return to;
}

// The part of the edge; perhaps none, or far beyond the ends of both.
double krContourPrimitiveIndicesFinder::CutSurface(uint32_t segment, const Point& start, const Point& end,
                                                   bool entersAxisSide) const {
  Point2d low = piece_.points[segment], high = piece_.points[segment + 1];
  if (piece_.isDescending) std::swap(low, high);
  const Point way = end - start;
  if (high.y - low.y <= kLevel) return (low.y - start.z) / way.z;
  const double slope = (high.x - low.x) / (high.y - low.y);
  return CutCone(start, way, low.x + slope * (start.z - low.y), slope, entersAxisSide);
}

// The slack is a part of the edge's length.
std::optional<double> krContourPrimitiveIndicesFinder::CutSegment(uint32_t segment, const Point& start,
                                                                  const Point& end, bool entersAxisSide,
                                                                  double slack) const {
  const double part = CutSurface(segment, start, end, entersAxisSide);
  if (!(part >= -slack && part <= 1 + slack)) return std::nullopt;
  const Point way = end - start, point = start + way * part;
  const double reach = slack * way.Length();
  const auto isWithin = [&](double value, double a, double b) {
    return value >= std::min(a, b) - reach && value <= std::max(a, b) + reach;
  };
  const Point2d &from = piece_.points[segment], &to = piece_.points[segment + 1];
  const bool isOnSegment = std::abs(to.y - from.y) <= kLevel
                               ? isWithin(std::hypot(point.x, point.y), from.x, to.x)
                               : isWithin(point.z, from.y, to.y);
  if (!isOnSegment) return std::nullopt;
  return std::clamp(part, 0.0, 1.0);
}

}  // namespace meshtools
