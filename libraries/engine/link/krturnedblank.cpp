/*
 * Decides whether a place lies in a turned blank, and how far outside it is, in the half plane of
 * radius and height, where the solid is just a closed outline.
 */
#include "engine/link/krturnedblank.h"

#include <algorithm>

#include "cadcam/measure/kr2dpolylinereduction.h"

bool krTurnedBlank::IsInside(const CIntersectionPoint::Point& p) const {
  return IsInside(space.ToProfile(p));
}

bool krTurnedBlank::IsInside(const cadcam::krTPoint2d<double>& place) const {
  const auto [radius, height] = place;
  const auto& points = outline.GetPoints();
  bool isInside = false;
  for (size_t i = 1; i < points.size(); ++i) {
    const auto &a = points[i - 1], &b = points[i];
    // An end exactly at the height counts as below it, so a corner shared by two edges that go on
    // upward counts once, and level edges are skipped before the division by b.y - a.y.
    if ((a.y > height) == (b.y > height)) continue;
    if (radius < a.x + (b.x - a.x) * (height - a.y) / (b.y - a.y)) isInside = !isInside;
  }
  return isInside;
}

double krTurnedBlank::GetDistance(const cadcam::krTPoint2d<double>& place) const {
  if (IsInside(place)) return 0;
  const auto& points = outline.GetPoints();
  double distance = 1e308;
  for (size_t i = 1; i < points.size(); ++i)
    distance =
        std::min(distance, cadcam::kr2dPolyLineUtils::DistanceToSegment(place, points[i - 1], points[i]));
  return distance;
}
