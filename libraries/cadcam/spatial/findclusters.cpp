/*
 * Groups boxes by looking up the neighbours of each one in a tree and joining them in disjoint
 * sets.
 */
#include "cadcam/spatial/findclusters.h"

#include "cadcam/spatial/krboundingboxestree.h"
#include "misc/krdisjointsets.h"

namespace cadcam {

std::vector<size_t> FindClusters(const std::vector<kr2dBoundingBox<double>>& boxes, double gap) {
  const krBoundingBoxesTree tree(boxes);
  misc::krDisjointSets sets(boxes.size());
  for (size_t i = 0; i < boxes.size(); ++i) {
    // Only one box of a pair is inflated, so the gap counts once between them, not twice.
    tree.Traverse(kr2dBoundingBox<double>(boxes[i]).Inflate(gap), [&](size_t j) { sets.Join(i, j); });
  }
  std::vector<size_t> clusters(boxes.size());
  for (size_t i = 0; i < boxes.size(); ++i) clusters[i] = sets.Find(i);
  return clusters;
}

}  // namespace cadcam
