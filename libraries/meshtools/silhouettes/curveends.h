// Both ends of all curves of a list, found by their place.
#pragma once

#include <numeric>

#include "cadcam/spatial/krbinaryspatialtree.h"
#include "meshtools/silhouettes/krsilhouettecurve.h"

namespace RotConfSpace {

// Curve k has the ends 2k, its last point, and 2k + 1, its first one. Further points may follow them. Curves
// without points aren't allowed.
class CurveEnds {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Box = cadcam::kr3dBoundingBox<double>;

  explicit CurveEnds(const std::vector<krSilhouetteCurve>& curves, const std::vector<Point>& others = {}) {
    for (const krSilhouetteCurve& curve : curves) {
      points_.push_back(curve.points.back());
      points_.push_back(curve.points.front());
    }
    points_.insert(points_.end(), others.begin(), others.end());
    std::vector<uint32_t> numbers(points_.size());
    std::iota(numbers.begin(), numbers.end(), 0);
    tree_ = Tree(std::move(numbers), [&](uint32_t end) { return Box(points_[end], points_[end]); });
  }

  size_t GetCount() const { return points_.size(); }
  const Point& GetPoint(size_t end) const { return points_[end]; }

  // Calls visit(end, squaredDistance) for all ends within the distance, in no certain order.
  template <class Visitor>
  void VisitNear(const Point& p, double distance, const Visitor& visit) const {
    const double limit = distance * distance;
    tree_.Visit([&](const Box& box) { return box.GetSquaredDistance(p) <= limit; },
                [&](uint32_t end) {
                  const double squared = SquaredDistance(points_[end], p);
                  if (squared <= limit) visit(size_t(end), squared);
                  return false;
                });
  }

  // Calls visit(end, squaredDistance) as long as there may be ends within limit(), which is squared.
  template <class Limit, class Visitor>
  void VisitNearest(const Point& p, const Limit& limit, const Visitor& visit) const {
    tree_.VisitNearest([&](const Box& box) { return box.GetSquaredDistance(p); }, limit,
                       [&](uint32_t end) { visit(size_t(end), SquaredDistance(points_[end], p)); });
  }

 private:
  using Tree = cadcam::krBinarySpatialTree<uint32_t, Box>;
  std::vector<Point> points_;
  Tree tree_;
};

}  // namespace RotConfSpace
