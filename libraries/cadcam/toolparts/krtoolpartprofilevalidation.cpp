/*
 * Judges a profile in two forms: the contour itself for self-intersection, and a polyline drawn
 * from it for the other checks. The polyline loses its repeated points first, then height, radius,
 * crossing and direction are checked in that order. The first fault whose rule is not 0 is thrown
 * and ends the checks, so a profile with several faults reports just one.
 */
#include "cadcam/toolparts/krtoolpartprofilevalidation.h"

#include <algorithm>

#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/profiles/krrevolvedprofilevalidation.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"

namespace cadcam {

namespace {

using Point = krTPoint2d<double>;
using Points = std::vector<Point>;

constexpr double kClose = 1e-12;

void Report(int code) {
  if (code != 0) throw krcadcamException(code);
}

bool AreClose(const Point& a, const Point& b) {
  return std::abs(a.x - b.x) <= kClose && std::abs(a.y - b.y) <= kClose;
}

Points RemoveDuplicatePoints(const Points& points) {
  Points result;
  for (size_t i = 0; i < points.size(); ++i) {
    // Each point is compared with its predecessor in the input as well as with the last one kept,
    // so a run of tiny steps shrinks to its first point.
    if (i > 0 && (AreClose(points[i], points[i - 1]) ||
                  SquaredDistance(points[i], result.back()) <= kClose * kClose)) {
      continue;
    }
    result.push_back(points[i]);
  }
  return result;
}

// Judged by the rightmost segment at half the height.
bool IsPointOrderClockwise(const Points& points) {
  // The points must not be empty, since both iterators are read; the caller passes at least two.
  const auto [low, high] = std::minmax_element(points.begin(), points.end(),
                                               [](const Point& a, const Point& b) { return a.y < b.y; });
  const double middle = (low->y + high->y) * 0.5;
  double rightmost = -1.0;
  bool isClockwise = false;
  for (size_t i = 0; i + 1 < points.size(); ++i) {
    const Point &start = points[i], &end = points[i + 1];
    // A positive product means that both ends lie on the same side of the middle; a segment that
    // only touches it stays in.
    if ((start.y - middle) * (end.y - middle) > 0) continue;
    const double x = std::min(start.x, end.x);
    if (x <= rightmost + kClose) continue;
    rightmost = x;
    // For (3, 5) to (3, 0) the middle is 2.5, the segment spans it at x = 3 and runs down, so the
    // order is clockwise. A level segment counts as not clockwise.
    isClockwise = start.y - kClose > end.y;
  }
  return isClockwise;
}

// Parallel ones don't.
bool SegmentsCross(const Point& a, const Point& b, const Point& c, const Point& d) {
  // The lines through both segments are intersected first, then the point is tested against the
  // extent of each. For (0, 0) to (2, 2) and (0, 2) to (2, 0) the determinant is -8 and the point
  // is (1, 1). Segments that merely touch count as crossing.
  const double determinant = (c.y - d.y) * (a.x - b.x) - (c.x - d.x) * (a.y - b.y);
  if (std::abs(determinant) <= kClose) return false;
  const double first = a.Cross(b), second = c.Cross(d);
  const Point p((first * (c.x - d.x) - (a.x - b.x) * second) / determinant,
                (first * (c.y - d.y) - (a.y - b.y) * second) / determinant);
  const auto isWithin = [](double value, double from, double to) {
    return value >= std::min(from, to) - kClose && value <= std::max(from, to) + kClose;
  };
  return isWithin(p.x, a.x, b.x) && isWithin(p.y, a.y, b.y) && isWithin(p.x, c.x, d.x) &&
         isWithin(p.y, c.y, d.y);
}

// Says more closely what is wrong with an open profile: whether the horizontal line from its first or last
// point to the axis meets it.
void CheckHorizontalRays(const Points& points) {
  const size_t count = points.size();
  if (count < 4 || points.front() == points.back()) return;
  // End points on the axis are skipped, because their rays would have no length.
  size_t first = 0, last = count - 1;
  while (first + 1 < count && std::abs(points[first].x) <= kClose) ++first;
  while (last > first && std::abs(points[last].x) <= kClose) --last;
  const Point &a = points[first], &b = points[last];
  if ((std::abs(a.x) <= kClose && std::abs(b.x) <= kClose) || std::abs(a.y - b.y) <= kClose) return;
  const auto rayMeets = [&](const Point& from, size_t segment) {
    const Point &start = points[segment], &end = points[segment + 1];
    return !AreClose(start, end) && SegmentsCross(from, {0, from.y}, start, end);
  };
  // The segment that starts at the ray's own point is left out, as it would meet the ray there;
  // the second loop leaves out the one that ends at its point.
  for (size_t i = first + 1; i + 1 < count; ++i)
    if (rayMeets(a, i)) throw krcadcamException(2321);
  if (last <= first + 2) return;
  for (size_t i = first; i + 1 < last; ++i)
    if (rayMeets(b, i)) throw krcadcamException(2322);
}

void CheckCrossing(const kr2dContour<double>& profile, const Points& points, int code) {
  try {
    // The exceptions thrown here are caught below, so they reach the caller only as the cause of
    // the given code. For (1, 0), (4, 0), (4, 4), (2, 4), (2, -2), (5, -2) that cause is 2322: the
    // ray from (5, -2) meets the fourth segment at (2, -2).
    if (!krRevolvedProfileValidation::IsSelfIntersecting(profile)) return;
    CheckHorizontalRays(points);
    throw krcadcamException(2324);
  } catch (const krcadcamException& cause) {
    // With code 0 the exception ends here and the caller goes on to the direction check.
    if (code != 0) throw krcadcamException(code, &cause);
  }
}

}  // namespace

void ValidateToolPartProfile(const kr2dContour<double>& profile, const krToolPartProfileRules& rules) {
  constexpr double kSlack = 1e-6;
  if (profile.GetElements().empty()) return;
  const Points points =
      RemoveDuplicatePoints(kr2dGeometryPolygonizer<double>::Polygonize(profile, 0.01).GetPoints());
  if (points.size() <= 1) return;
  kr2dBoundingBox<double> box;
  for (const Point& point : points) box.Extend(point);
  if (box.min.y > kSlack) Report(rules.startAboveZero);
  if (box.min.x < -kSlack) Report(rules.negativeRadius);
  // Two points make a single segment, which leaves nothing to cross.
  if (points.size() > 2) CheckCrossing(profile, points, rules.crossing);
  if (IsPointOrderClockwise(points)) Report(rules.clockwise);
}

void ValidateRevolvedPart(const krToolPartDefinition& part, const krToolPartProfileRules& rules) {
  if (const auto* solid = dynamic_cast<const krRevolvedSolidDefinition*>(&part.GetSolidDefinition())) {
    ValidateToolPartProfile(solid->GetProfile(), rules);
  }
}

}  // namespace cadcam
