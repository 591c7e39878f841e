/*
 * Snaps the points of a loop onto known corners, found through a tree of boxes, then thins the
 * loop in place, keeping snapped points even on a straight way.
 */
#include "cadcam/planar/krcornerrestorer.h"

#include "cadcam/measure/krminsquareddistance.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;

// The boxes have no extent, so min is the corner itself.
std::vector<Box> ToBoxes(const std::vector<Point>& points) {
  std::vector<Box> boxes;
  boxes.reserve(points.size());
  for (const Point& p : points) boxes.emplace_back(p, p);
  return boxes;
}

}  // namespace

krCornerRestorer::krCornerRestorer(const std::vector<Point>& corners, double reach)
    : reach_(reach), corners_(ToBoxes(corners)) {}

void krCornerRestorer::Restore(std::vector<Point>& loop) const {
  if (loop.size() < 4) return;
  std::vector<bool> isCorner(loop.size());
  for (size_t i = 0; i < loop.size(); ++i) {
    // A copy, as loop[i] may change while distances are still measured from the old place.
    const Point p = loop[i];
    double distance = reach_;
    corners_.Traverse(Box(p, p).Inflate(reach_), [&](size_t k) {
      const Point& corner = corners_.GetBox(k).min;
      // The limit shrinks with each hit, so the nearest corner wins.
      if (Distance(p, corner) > distance) return;
      loop[i] = corner;
      distance = Distance(p, corner);
      isCorner[i] = true;
    });
  }
  const auto isStraight = [&](const Point& before, const Point& p, const Point& after) {
    return krMinSquaredDistance::PointToSegment2d(p, before, after) <= reach_ * reach_;
  };
  // Once round, and the start again.
  loop.back() = loop.front();
  isCorner.back() = isCorner.front();
  size_t kept = 1;
  for (size_t i = 1; i < loop.size(); ++i) {
    const Point& next = i + 1 < loop.size() ? loop[i + 1] : loop[1];
    if (isCorner[i] || !isStraight(loop[kept - 1], loop[i], next)) loop[kept++] = loop[i];
  }
  loop.resize(kept);
  // The start itself was dropped as straight: (5,0) (10,0) (10,10) (0,10) (0,0) (5,0) now starts
  // and ends at (0,0).
  if (loop.back() != loop.front()) loop.front() = loop.back();
}

}  // namespace cadcam
