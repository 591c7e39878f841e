/*
 * Tests MergeShortMoves on small contours, where the number of points left tells whether a rule
 * was applied, and on a long curve, where the points left are compared with all those given.
 */
#include "engine/cuts/mergeshortmoves.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using Point = CIntersectionPoint::Point;

constexpr krShortMoves kOptions{
    .length = 0.03, .longest = 10, .tolerance = 0.001, .toolLength = 100, .maxAngleChange = 0.1};

// Leaning from z towards x.
CIntersectionPoint MakePoint(double x, double y = 0, double radians = 0, double feedRatePercent = 100) {
  return {{x, y, 0}, {std::sin(radians), 0, std::cos(radians)}, feedRatePercent};
}

TEST(MergeShortMoves, LeavesOutWhatSaysNothingNew) {
  // In "there and back" the first 1 goes, being on the way from 0 to 1.02. The turning point 1.02
  // stays, as it lies 0.02 beyond the way from 0 to 1, and the second 1 goes again: 3 are left. In
  // "a far turn" the axis would change by 0.11 on one move, above the limit of 0.1.
  const struct {
    const char* name;
    std::vector<CIntersectionPoint> points;
    size_t left;
  } cases[] = {
      {"straight on", {MakePoint(0), MakePoint(1), MakePoint(1.01), MakePoint(2)}, 3},
      {"at both ends", {MakePoint(0), MakePoint(0.01), MakePoint(1), MakePoint(1.01)}, 2},
      {"at the same place", {MakePoint(0), MakePoint(1, 1), MakePoint(1, 1), MakePoint(2)}, 3},
      {"long moves", {MakePoint(0), MakePoint(1), MakePoint(2), MakePoint(3)}, 4},
      {"as long as moves may be", {MakePoint(0), MakePoint(9.99), MakePoint(10.01)}, 3},
      {"a small corner", {MakePoint(0), MakePoint(1), MakePoint(1.01, 0.005), MakePoint(2)}, 4},
      {"there and back", {MakePoint(0), MakePoint(1), MakePoint(1.02), MakePoint(1), MakePoint(0)}, 3},
      {"an even turn", {MakePoint(0), MakePoint(0.99, 0, 0.0099), MakePoint(1, 0, 0.01)}, 2},
      {"a turn on the spot", {MakePoint(0), MakePoint(1), MakePoint(1, 0, 0.01), MakePoint(2, 0, 0.01)}, 4},
      {"a far turn", {MakePoint(0), MakePoint(0.01, 0, 0.001), MakePoint(1.1, 0, 0.11)}, 3},
      {"another feed rate", {MakePoint(0), MakePoint(1), MakePoint(1.01, 0, 0, 50), MakePoint(2)}, 4},
      {"only ends", {MakePoint(0), MakePoint(0)}, 2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    CContour contour;
    contour.points = c.points;
    MergeShortMoves(kOptions, contour);
    EXPECT_EQ(contour.points.size(), c.left);
    // The number alone wouldn't show an end that was dropped in place of a point between.
    EXPECT_EQ(contour.points.front().position, c.points.front().position);
    EXPECT_EQ(contour.points.back().position, c.points.back().position);
  }
}

// Small steps don't add up: the tool stays on its way all along a curve of short moves.
TEST(MergeShortMoves, StaysOnBends) {
  // The angle runs from 0 to 1 radian on a circle of radius 10, in moves about 0.002 long, so that
  // all of them are short and only the tolerance and the other limits keep points.
  constexpr int kSteps = 5000;
  CContour contour;
  for (int i = 0; i <= kSteps; ++i) {
    const double angle = 0.0002 * i;
    contour.AddTail(MakePoint(10 * std::cos(angle), 10 * std::sin(angle), 0.2 * std::sin(3 * angle)));
  }
  const std::vector<CIntersectionPoint> given = contour.points;
  MergeShortMoves(kOptions, contour);
  const std::vector<CIntersectionPoint>& left = contour.points;
  // Of the 5001 points fewer than 1250 may stay; otherwise the checks below would pass with hardly
  // anything merged.
  EXPECT_LT(left.size(), kSteps / 4);
  size_t next = 1;
  // Below a quarter turn y grows from point to point, so it tells which of the moves left a given
  // point belongs to, and `next` has to go forward only.
  for (const CIntersectionPoint& point : given) {
    while (next + 1 < left.size() && left[next].position.y < point.position.y) ++next;
    const double share =
        (point.position.y - left[next - 1].position.y) / (left[next].position.y - left[next - 1].position.y);
    // The tolerance holds for the tip and at the full tool length, so both are looked at.
    for (const double height : {0.0, kOptions.toolLength}) {
      const auto get = [&](const CIntersectionPoint& p) { return p.position + Point(p.toolAxis) * height; };
      const Point on = get(left[next - 1]) * (1 - share) + get(left[next]) * share;
      // The share comes from y here, not from the best fit that the merging uses, so the distance
      // may come out somewhat larger than the tolerance.
      EXPECT_LT(Distance(on, get(point)), 1.5 * kOptions.tolerance);
    }
  }
}

}  // namespace
