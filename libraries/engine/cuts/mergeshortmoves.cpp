/*
 * Thins a contour in place, in one pass. A point is dropped if a short move touches it and the
 * tool, taken as a line from its tip to a second end, keeps within the tolerance on the straight
 * way that replaces it. All points dropped since the last one that stays are tested again for each
 * further one, so deviations can't add up.
 */
#include "engine/cuts/mergeshortmoves.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace {

using Point = CIntersectionPoint::Point;

// Both ends of a tool that goes straight, and turns evenly on its way.
struct Tool {
  Tool(const CIntersectionPoint& point, double length)
      : tip(point.position), end(point.position + Point(point.toolAxis) * length) {}
  Point tip, end;
};

// Both ends are compared at the same share of the way, the one that fits them best together. A
// turn on the spot fails therefore: each end may lie on its line, but at another share. If the way
// has no length, the share is 0 and the tool has to be where it started.
bool IsOnWay(const Tool& from, const Tool& tool, const Tool& to, double tolerance) {
  const Point tipWay = to.tip - from.tip, endWay = to.end - from.end;
  const double squared = tipWay.SquaredLength() + endWay.SquaredLength();
  const double along = (tool.tip - from.tip).Dot(tipWay) + (tool.end - from.end).Dot(endWay);
  const double share = squared > 0 ? std::clamp(along / squared, 0.0, 1.0) : 0;
  return Distance(from.tip + tipWay * share, tool.tip) <= tolerance &&
         Distance(from.end + endWay * share, tool.end) <= tolerance;
}

bool IsMarkedAlike(const CIntersectionPoint& a, const CIntersectionPoint& b) {
  return a.feedRatePercent == b.feedRatePercent && a.markFlag == b.markFlag &&
         a.isColliding == b.isColliding && a.marker == b.marker && a.sideAngle == b.sideAngle;
}

}  // namespace

void MergeShortMoves(const krShortMoves& options, CContour& contour) {
  constexpr size_t kMostMerged = 32;  // all of them are looked at for each further one
  std::vector<CIntersectionPoint>& points = contour.points;
  if (points.size() < 3) return;
  // No two unit axes have a cosine as low as -2, so this switches the limit off.
  const double leastCosine = options.maxAngleChange > 0 ? std::cos(options.maxAngleChange) : -2;
  const auto isShort = [&](const CIntersectionPoint& a, const CIntersectionPoint& b) {
    return Distance(a.position, b.position) <= options.length;
  };
  // Those since the last one that stays.
  const auto areNeedless = [&](const CIntersectionPoint& last, std::span<const CIntersectionPoint> between,
                               const CIntersectionPoint& next) {
    // Comparing the newest point is enough: those before it were dropped because they were marked
    // like their successor.
    const CIntersectionPoint& point = between.back();
    if (between.size() > kMostMerged || !IsMarkedAlike(point, next)) return false;
    // One short move beside the point will do. The way before it is measured from the last point
    // that stays, not from a dropped neighbour.
    if (!isShort(last, point) && !isShort(point, next)) return false;
    if (options.maxLength > 0 && Distance(last.position, next.position) > options.maxLength) return false;
    if (Point(last.toolAxis).Dot(Point(next.toolAxis)) < leastCosine) return false;
    const Tool from(last, options.toolLength), to(next, options.toolLength);
    return std::ranges::all_of(between, [&](const CIntersectionPoint& p) {
      return IsOnWay(from, Tool(p, options.toolLength), to, options.tolerance);
    });
  };
  size_t last = 0, first = 1;  // the last one that stays, where it stays, and the next one after it
  for (size_t i = 1; i + 1 < points.size(); ++i) {
    if (areNeedless(points[last], std::span(points).subspan(first, i + 1 - first), points[i + 1])) continue;
    // `last` stays below `first`, so this overwrites no point that is still to be tested.
    points[++last] = points[i];
    first = i + 1;
  }
  points[++last] = points.back();
  points.resize(last + 1);
}
