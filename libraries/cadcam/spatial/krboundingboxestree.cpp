#include "cadcam/spatial/krboundingboxestree.h"

#include <bit>
#include <cmath>

namespace cadcam {
namespace {

using Box = krBoundingBoxesTree::Box;

constexpr size_t kBlockSize = 16;

double GetHalfPerimeter(const Box& box) {
  return box.IsInitialized() ? box.GetSizeX() + box.GetSizeY() : 0;
}

// The position along a Hilbert curve through a grid of 65,536 cells a side.
uint32_t GetHilbertPosition(uint32_t x, uint32_t y) {
  uint32_t position = 0;
  for (uint32_t side = 1u << 15; side > 0; side /= 2) {
    const bool isRight = (x & side) != 0, isUpper = (y & side) != 0;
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
  nodes_.resize(std::bit_ceil(std::max<size_t>(2, 2 * boxes.size())));
  const size_t leaves = nodes_.size() / 2;
  std::copy(boxes.begin(), boxes.end(), nodes_.begin() + static_cast<std::ptrdiff_t>(leaves));
  for (size_t node = leaves - 1; node > 0; --node) {
    nodes_[node] = nodes_[2 * node];
    nodes_[node].Extend(nodes_[2 * node + 1]);
  }
}

// Curves come in the order of their contours as a rule, and neighbours lie side by side. In other orders the
// boxes of blocks are much larger than they could be.
bool krBoundingBoxesTree::IsScattered(size_t count) const {
  const size_t leaves = nodes_.size() / 2, blocks = leaves / kBlockSize;
  if (blocks < 16) return false;
  double ofBoxes = 0, ofBlocks = 0;
  for (size_t i = 0; i < count; ++i) ofBoxes += GetHalfPerimeter(nodes_[leaves + i]);
  for (size_t i = 0; i < blocks; ++i) ofBlocks += GetHalfPerimeter(nodes_[blocks + i]);
  return ofBlocks > 2 * ofBoxes + 4 * GetHalfPerimeter(nodes_[1]) * std::sqrt(static_cast<double>(blocks));
}

void krBoundingBoxesTree::SortLeaves(const std::vector<Box>& boxes) {
  const Box all = nodes_[1];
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
    leaves_[i] = static_cast<uint32_t>(order_.size());
    order_.push_back(i);
    sortedBoxes.push_back(boxes[i]);
  }
  Build(sortedBoxes);
}

}  // namespace cadcam
