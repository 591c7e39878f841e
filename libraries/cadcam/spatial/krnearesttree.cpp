#include "cadcam/spatial/krnearesttree.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

namespace cadcam {

namespace {

using Box = krNearestTree::Box;

int GetLongestAxis(const Box& box) {
  const krTPoint3d<double> size = box.GetSize();
  if (size.x >= size.y && size.x >= size.z) return 0;
  return size.y >= size.z ? 1 : 2;
}

}  // namespace

krNearestTree::krNearestTree(const std::vector<Box>& boxes) : order_(boxes.size()) {
  KR_ASSERT(boxes.size() < kInner);
  std::iota(order_.begin(), order_.end(), 0);
  if (boxes.empty()) return;
  Box all;
  for (const Box& box : boxes) all.Extend(box);
  center_ = (all.min + all.max) / 2;
  extent_ = all.GetDiagonalLength();
  nodes_.reserve(boxes.size() / 2 + 1);
  CreateNode(boxes, 0, static_cast<uint32_t>(boxes.size()));
}

void krNearestTree::SetChild(Node& node, int i, const Box& box, uint32_t child) const {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  for (int axis = 0; axis < 3; ++axis) {
    node.low[axis][i] = std::nextafter(static_cast<float>(box.min[axis] - center_[axis]), -kInfinity);
    node.high[axis][i] = std::nextafter(static_cast<float>(box.max[axis] - center_[axis]), kInfinity);
  }
  node.child[i] = child;
}

// Halved twice, each time along the longest axis.
uint32_t krNearestTree::CreateNode(const std::vector<Box>& boxes, uint32_t first, uint32_t last) {
  const auto boxOf = [&](uint32_t from, uint32_t to) {
    Box box;
    for (uint32_t i = from; i < to; ++i) box.Extend(boxes[order_[i]]);
    return box;
  };
  const auto halve = [&](uint32_t from, uint32_t to) {
    const int axis = GetLongestAxis(boxOf(from, to));
    const uint32_t middle = from + (to - from + 1) / 2;
    const auto position = [&](uint32_t i) { return boxes[i].min[axis] + boxes[i].max[axis]; };
    std::nth_element(order_.begin() + from, order_.begin() + middle, order_.begin() + to,
                     [&](uint32_t a, uint32_t b) { return position(a) < position(b); });
    return middle;
  };

  const auto number = static_cast<uint32_t>(nodes_.size());
  nodes_.emplace_back();
  uint32_t borders[] = {first, first, first, first, last};
  if (last - first <= 4) {
    for (int i = 0; i < 4; ++i) borders[i] = std::min(first + i, last);
  } else {
    borders[2] = halve(first, last);
    borders[1] = halve(first, borders[2]);
    borders[3] = halve(borders[2], last);
  }
  for (int i = 0; i < 4; ++i) {
    const uint32_t from = borders[i], to = borders[i + 1];
    const uint32_t child = to - from > 1 ? kInner | CreateNode(boxes, from, to) : from;
    constexpr double kFar = std::numeric_limits<double>::infinity();
    const Box box = from < to ? boxOf(from, to) : Box({kFar, kFar, kFar}, {kFar, kFar, kFar});
    SetChild(nodes_[number], i, box, child);
  }
  return number;
}

}  // namespace cadcam
