// A search tree over boxes in space that finds what is nearest to a point. Take it for many searches in large
// meshes; krbinaryspatialtree.h serves other questions, krboundingboxestree.h boxes in the plane.
//
// What the boxes enclose stays with the caller. Keeping it in the order of the tree, where neighbours stand
// side by side, makes searches several times as fast.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <vector>

#include "mathdef/krboundingbox.h"

namespace cadcam {

class krNearestTree {
 public:
  using Point = krTPoint3d<double>;
  using Box = kr3dBoundingBox<double>;

  krNearestTree() = default;
  explicit krNearestTree(const std::vector<Box>& boxes);

  // The number of the box at each place of the tree.
  const std::vector<uint32_t>& GetOrder() const { return order_; }

  // Calls measure(place), nearer boxes first. It returns the squared distance up to which others still
  // matter; limit is the first one. Boxes beyond it are left out, but for rounding.
  template <class Measure>
  void Visit(const Point& p, double limit, const Measure& measure) const;

 private:
  // Four boxes side by side, in single precision and rounded outwards.
  using Four = float __attribute__((vector_size(16)));
  struct Node {
    Four low[3], high[3];
    uint32_t child[4];  // a place, or with kInner the number of another node
  };
  struct Entry {
    float distance;  // squared
    uint32_t child;
  };
  static constexpr uint32_t kInner = 0x80000000;

  void SetChild(Node& node, int i, const Box& box) const;
  // Lower bounds for the squared distances to the node's boxes. The slack covers rounding.
  static Four GetDistances(const Node& node, const Four (&p)[3], const Four& slack);

  std::vector<uint32_t> order_;
  std::vector<Node> nodes_;
  Point center_;
  double extent_ = 0;
};

inline krNearestTree::Four krNearestTree::GetDistances(const Node& node, const Four (&p)[3],
                                                       const Four& slack) {
  const Four zero{};
  Four sum{};
  for (int axis = 0; axis < 3; ++axis) {
    const Four below = node.low[axis] - p[axis], above = p[axis] - node.high[axis];
    Four away = (below > above ? below : above) - slack;
    away = zero > away ? zero : away;  // nothing is near a point that is no number
    sum += away * away;
  }
  return sum;
}

template <class Measure>
void krNearestTree::Visit(const Point& p, double limit, const Measure& measure) const {
  if (nodes_.empty()) return;
  // Everything counts from the middle of all boxes, where single precision is finest.
  const Point local = p - center_;
  const float coordinates[] = {static_cast<float>(local.x), static_cast<float>(local.y),
                               static_cast<float>(local.z)};
  Four at[3];
  for (int axis = 0; axis < 3; ++axis) at[axis] = Four{} + coordinates[axis];
  const Four slack = Four{} + static_cast<float>((extent_ + local.Length()) * 3e-7);
  // Below infinity, where the places without a box lie.
  const auto roundUp = [](double value) {
    constexpr double kMost = std::numeric_limits<float>::max() / (1 + 2e-6);
    return static_cast<float>(std::min(value, kMost) * (1 + 1e-6) + 1e-37);
  };

  Entry open[128];
  int count = 0;
  open[count++] = {0, kInner};
  float bound = roundUp(limit);
  while (count > 0) {
    const Entry entry = open[--count];
    if (entry.distance > bound) continue;
    if (!(entry.child & kInner)) {
      bound = roundUp(measure(entry.child));
      continue;
    }
    const Node& node = nodes_[entry.child & ~kInner];
    const Four distances = GetDistances(node, at, slack);
    const int first = count;
    for (int i = 0; i < 4; ++i) {
      if (!(distances[i] <= bound)) continue;
      int place = count++;
      for (; place > first && open[place - 1].distance < distances[i]; --place) open[place] = open[place - 1];
      open[place] = {distances[i], node.child[i]};
    }
  }
}

}  // namespace cadcam
