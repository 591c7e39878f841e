#include "cadcam/spatial/krboundingboxestree.h"

#include <algorithm>
#include <bit>

namespace cadcam {

krBoundingBoxesTree::krBoundingBoxesTree(const std::vector<Box>& boxes)
    : nodes_(std::bit_ceil(std::max<size_t>(2, 2 * boxes.size()))) {
  const size_t leaves = nodes_.size() / 2;
  std::copy(boxes.begin(), boxes.end(), nodes_.begin() + static_cast<std::ptrdiff_t>(leaves));
  for (size_t node = leaves - 1; node > 0; --node) {
    nodes_[node] = nodes_[2 * node];
    nodes_[node].Extend(nodes_[2 * node + 1]);
  }
}

}  // namespace cadcam
