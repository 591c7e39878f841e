#include "cadcam/planar/simplifypolyline2d.h"

#include <utility>

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;

// The point between first and last that lies farthest from their line, the first on a tie; 0 where all lie
// within the tolerance.
size_t FindFarthest(const std::vector<Point>& points, size_t first, size_t last, double tolerance) {
  const Point chord = points[last] - points[first];
  const double length = chord.Length();
  const bool hasLine = length >= 1e-12;
  const Point direction = hasLine ? chord / length : Point();
  double largest = tolerance;
  size_t farthest = 0;
  for (size_t i = first + 1; i < last; ++i) {
    const Point offset = points[i] - points[first];
    const double distance = hasLine ? std::abs(direction.Cross(offset)) : offset.Length();
    if (distance > largest) {
      largest = distance;
      farthest = i;
    }
  }
  return farthest;
}

}  // namespace

std::vector<Point> SimplifyPolyline2d(const std::vector<Point>& points, double tolerance) {
  if (points.size() < 2) return {};
  std::vector<Point> result = {points.front()};
  // Ends of the stretches that are still to do, the next one on top: input may split as often as it has
  // points.
  std::vector<size_t> ends = {points.size() - 1};
  for (size_t first = 0; !ends.empty();) {
    if (const size_t farthest = FindFarthest(points, first, ends.back(), tolerance)) {
      ends.push_back(farthest);
      continue;
    }
    first = ends.back();
    ends.pop_back();
    result.push_back(points[first]);
  }
  return result;
}

}  // namespace cadcam
