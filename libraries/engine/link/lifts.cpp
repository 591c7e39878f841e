/*
 * Works out how high to lift a turning tool, point by point, each lift from the one before. The
 * lift sinks by the ramp where it is above the least, and rises where a step is too short for the
 * turn made on it.
 */
#include "engine/link/lifts.h"

#include <algorithm>
#include <cmath>

using Point = CIntersectionPoint::Point;

std::vector<double> FindLifts(std::span<const CIntersectionPoint> way, double least, double toolRadius,
                              double fastestTurn) {
  constexpr double kRamp = 0.1;
  std::vector<double> lifts{least};
  for (size_t i = 1; i < way.size(); ++i) {
    const Point before(way[i - 1].toolAxis), axis(way[i].toolAxis);
    const Point level = way[i].position - way[i - 1].position + (axis - before) * (lifts.back() + toolRadius);
    const double descent = std::min(lifts.back() - least, kRamp * level.Length());
    const Point move = level - axis * descent;
    const double shortest = Distance(before, axis) / fastestTurn;
    const double up = move.Dot(axis), missing = shortest * shortest - move.SquaredLength();
    // Solves |move + t * axis| = shortest for the rise t. With shortest 1 and a move of 0.6 square
    // to the axis, t is sqrt(0 + 0.64) - 0 = 0.8.
    lifts.push_back(lifts.back() - descent + (missing > 0 ? std::sqrt(up * up + missing) - up : 0));
  }
  return lifts;
}

CIntersectionPoint LiftPoint(CIntersectionPoint point, const Point& shift) {
  const bool isLifted = shift.SquaredLength() > 0;
  point.position += shift;
  point.markFlag = false;
  point.feedRatePercent = std::min(point.feedRatePercent, 100.0f);  // also on ways that cut nothing
  if (isLifted) point.contactIndex = CIntersectionPoint::kNoContact;
  return point;
}
