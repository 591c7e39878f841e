/*
 * Drops points where a closed loop stands still or folds back onto itself within the tolerance,
 * and returns the ascending indices of the others, or none if fewer than three remain.
 */
#include "cadcam/planar/removefoldbacks.h"

#include "cadcam/measure/krminsquareddistance.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;

bool IsNeedless(const Point& previous, const Point& p, const Point& next, double tolerance) {
  const double squared = tolerance * tolerance, before = SquaredDistance(previous, p),
               after = SquaredDistance(p, next);
  if (before <= squared || after <= squared) return true;
  // The shorter edge is measured against the longer one: from 0 to 5 and back to 2 misses by 0,
  // but on to 8 misses by 3, so points on a straight run stay.
  const double miss = after <= before ? krMinSquaredDistance::PointToSegment2d(next, previous, p)
                                      : krMinSquaredDistance::PointToSegment2d(previous, p, next);
  return miss <= squared;
}

}  // namespace

std::vector<size_t> RemoveFoldBacks(std::span<const Point> loop, double tolerance) {
  std::vector<size_t> kept;
  const auto isNeedless = [&](size_t a, size_t b, size_t c) {
    return IsNeedless(loop[a], loop[b], loop[c], tolerance);
  };
  for (size_t next = 0; next < loop.size(); ++next) {
    while (kept.size() > 1 && isNeedless(kept[kept.size() - 2], kept.back(), next)) kept.pop_back();
    // Popping exposes an earlier point, which is tested again before this one goes on the stack.
    kept.push_back(next);
  }
  // The same where the end meets the start.
  size_t first = 0;
  while (kept.size() - first > 2) {
    const size_t last = kept.back();
    if (isNeedless(kept[kept.size() - 2], last, kept[first])) {
      kept.pop_back();
    } else if (isNeedless(last, kept[first], kept[first + 1])) {
      // Moving the start can make the last point needless, so both ends are tested again.
      ++first;
    } else {
      return {kept.begin() + static_cast<std::ptrdiff_t>(first), kept.end()};
    }
  }
  return {};
}

}  // namespace cadcam
