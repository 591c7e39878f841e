#include "cadcam/spatial/findclusters.h"

#include <algorithm>
#include <numeric>

#include "cadcam/spatial/krboundingboxestree.h"

namespace cadcam {

std::vector<size_t> FindClusters(const std::vector<kr2dBoundingBox<double>>& boxes, double gap) {
  const krBoundingBoxesTree tree(boxes);
  std::vector<size_t> parents(boxes.size());
  std::iota(parents.begin(), parents.end(), 0);
  const auto findRoot = [&](size_t i) {
    while (parents[i] != i) i = parents[i] = parents[parents[i]];
    return i;
  };
  for (size_t i = 0; i < boxes.size(); ++i) {
    tree.Traverse(kr2dBoundingBox<double>(boxes[i]).Inflate(gap), [&](size_t j) {
      const auto [low, high] = std::minmax({findRoot(i), findRoot(j)});
      parents[high] = low;
    });
  }
  for (size_t i = 0; i < boxes.size(); ++i) parents[i] = findRoot(i);
  return parents;
}

}  // namespace cadcam
