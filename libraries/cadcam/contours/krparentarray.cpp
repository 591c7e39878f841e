/*
 * Derives nesting depths and child lists from an array of parents, in which a root is its own
 * parent.
 */
#include "cadcam/contours/krparentarray.h"

namespace cadcam::kr2dContourUtils {

std::vector<size_t> CalculateDepths(const std::vector<size_t>& parents) {
  std::vector<size_t> depths(parents.size());
  for (size_t i = 0; i < parents.size(); ++i) {
    // Climbs until a contour is its own parent; parents {0, 0, 1} give the depths 0, 1, 2.
    for (size_t j = i; parents[j] != j; j = parents[j]) ++depths[i];
  }
  return depths;
}

std::vector<std::vector<size_t>> CalculateChildren(const std::vector<size_t>& parents) {
  std::vector<std::vector<size_t>> children(parents.size());
  for (size_t i = 0; i < parents.size(); ++i) {
    if (parents[i] != i) children[parents[i]].push_back(i);
  }
  return children;
}

}  // namespace cadcam::kr2dContourUtils
