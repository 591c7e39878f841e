/*
 * Fills the array of a binary tree of boxes and settles in which order its leaves stand. The
 * constructor builds the tree in the given order first, because IsScattered measures the finished
 * nodes. Where that order is poor, SortLeaves lines the boxes up along a Hilbert curve, fills
 * order_ and leaves_, and builds the same array again. Empty maps therefore mean that leaves and
 * boxes share their indices.
 */
#include "cadcam/spatial/krboundingboxestree.h"

#include <bit>
#include <cmath>

#include "platform/os/largepages.h"

namespace cadcam {
namespace {

using Box = krBoundingBoxesTree::Box;

// The position along a Hilbert curve through a grid of 65,536 cells a side.
uint32_t GetHilbertPosition(uint32_t x, uint32_t y) {
  uint32_t position = 0;
  for (uint32_t side = 1u << 15; side > 0; side /= 2) {
    const bool isRight = (x & side) != 0, isUpper = (y & side) != 0;
    // The quarters count 0 to 3 as lower left, upper left, upper right, lower right.
    position += side * side * ((isRight ? 3u : 0u) ^ (isUpper ? 1u : 0u));
    if (isUpper) continue;
    if (isRight) {
      x = ~x;
      y = ~y;
    }
    std::swap(x, y);
  }
  return position;
}

}  // namespace

krBoundingBoxesTree::krBoundingBoxesTree(const std::vector<Box>& boxes) {
  Build(boxes);
  if (IsScattered(boxes.size())) SortLeaves(boxes);
}

void krBoundingBoxesTree::Build(const std::vector<Box>& boxes) {
  // Five boxes give 16 nodes with the leaves 8 to 15, the last three empty; no box still gives a
  // root.
  const size_t count = std::bit_ceil(std::max<size_t>(2, 2 * boxes.size()));
  os::ReserveLarge(nodes_, count);
  nodes_.resize(count);
  const size_t leaves = nodes_.size() / 2;
  std::copy(boxes.begin(), boxes.end(), nodes_.begin() + static_cast<std::ptrdiff_t>(leaves));
  for (size_t node = leaves - 1; node > 0; --node) {
    nodes_[node] = nodes_[2 * node];
    nodes_[node].Extend(nodes_[2 * node + 1]);
  }
}

// Curves come in the order of their contours as a rule, and neighbours lie side by side. In other orders a
// search for a small box meets far more nodes on its way than one or two a level.
bool krBoundingBoxesTree::IsScattered(size_t count) const {
  if (count < 256 || !nodes_[1].IsInitialized()) return false;
  const double width = nodes_[1].GetSizeX(), height = nodes_[1].GetSizeY();
  // The side of a square search: 1,024 boxes across 100 by 60 give 160 / 32 = 5.
  const double searched = (width + height) / std::sqrt(static_cast<double>(count));
  const auto countMeetings = [&](size_t first, size_t last) {
    double area = 0;
    for (size_t node = first; node < last; ++node) {
      if (!nodes_[node].IsInitialized()) continue;
      const krTPoint2d<double> size = nodes_[node].max - nodes_[node].min;
      area += (size.x + searched) * (size.y + searched);
    }
    return area / ((width + searched) * (height + searched));
  };
  const size_t leaves = nodes_.size() / 2;
  return countMeetings(1, leaves) >
         4 * std::log2(static_cast<double>(count)) + 2 * countMeetings(leaves, nodes_.size());
}

void krBoundingBoxesTree::SortLeaves(const std::vector<Box>& boxes) {
  const Box all = nodes_[1];
  // When both sizes are 0, IsScattered compares NaN and answers false, so the divisor is above 0
  // here.
  const double scale = 65535 / std::max(all.GetSizeX(), all.GetSizeY());
  std::vector<std::pair<uint32_t, uint32_t>> sorted(boxes.size());
  for (uint32_t i = 0; i < boxes.size(); ++i) {
    const Box& box = boxes[i];
    const krTPoint2d<double> place =
        box.IsInitialized() ? (box.GetCenter() - all.min) * scale : krTPoint2d<double>();
    sorted[i] = {GetHilbertPosition(static_cast<uint32_t>(place.x), static_cast<uint32_t>(place.y)), i};
  }
  std::sort(sorted.begin(), sorted.end());
  std::vector<Box> sortedBoxes;
  sortedBoxes.reserve(boxes.size());
  leaves_.resize(boxes.size());
  for (const auto& [position, i] : sorted) {
    // The maps are inverse: order_ {2, 0, 1} goes with leaves_ {1, 2, 0}.
    leaves_[i] = static_cast<uint32_t>(order_.size());
    order_.push_back(i);
    sortedBoxes.push_back(boxes[i]);
  }
  Build(sortedBoxes);
}

}  // namespace cadcam
