/*
 * Builds a tree of balls over a set of points. The points are first sorted so that near ones
 * follow each other; then this order is halved again and again, so that each ball needs no more
 * than a range of indices, and at last all balls are fitted around their points.
 */
#include "collision/collmap/krobstacles.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "cadcam/spatial/krbinaryspatialtree.h"
#include "misc/threads/krparallelfor.h"

namespace collMap {
namespace {

using Point = krObstacles::Point;
using Box = cadcam::kr3dBoundingBox<double>;

constexpr uint32_t kMostPoints = 6;  // of a ball that isn't halved

// The center is the middle of the bounding box, so the ball holds all its points but need not be
// the smallest.
void Enclose(const std::vector<Point>& points, krObstacles::krBall& ball) {
  Box box;
  for (uint32_t i = ball.first; i < ball.last; ++i) box.Extend(points[i]);
  ball.center = (box.min + box.max) * 0.5;
  double farthest = 0;
  for (uint32_t i = ball.first; i < ball.last; ++i)
    farthest = std::max(farthest, (points[i] - ball.center).SquaredLength());
  ball.radius = std::sqrt(farthest);
}

}  // namespace

krObstacles::krObstacles(std::vector<Point> points) {
  // In the order of a tree's items, the points of each half lie close together.
  cadcam::krBinarySpatialTree<Point, Box> ordered(std::move(points), [](const Point& p) { return Box(p, p); },
                                                  {.maxLeafSize = kMostPoints});
  Tree tree{std::move(ordered.GetItems()), {}};
  std::vector<krBall>& balls = tree.balls;
  const auto add = [&](uint32_t first, uint32_t last) { balls.push_back({{}, 0, first, last}); };
  if (!tree.points.empty()) add(0, static_cast<uint32_t>(tree.points.size()));
  for (size_t i = 0; i < balls.size(); ++i) {
    // The loop also reaches balls that it adds. Both ends are copied first, since adding may move
    // them. An odd point goes to the first half: 13 become 7 and 6, and the 7 become 4 and 3.
    const uint32_t first = balls[i].first, last = balls[i].last, middle = first + (last - first + 1) / 2;
    if (last - first <= kMostPoints) continue;
    balls[i].halves = static_cast<uint32_t>(balls.size());
    add(first, middle);
    add(middle, last);
  }
  // Each ball depends on the points alone, so they can be fitted side by side.
  misc::krParallelForEach({}, balls, [&](auto& ball) { Enclose(tree.points, ball); });
  tree_ = std::make_shared<const Tree>(std::move(tree));
}

}  // namespace collMap
