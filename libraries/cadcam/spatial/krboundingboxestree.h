// A fixed search tree over planar boxes. It answers with the indices of the boxes; what they enclose stays
// with the caller.
#pragma once

#include <cstddef>
#include <type_traits>
#include <vector>

#include "mathdef/krboundingbox.h"

namespace cadcam {

class KR_EXPORT krBoundingBoxesTree {
 public:
  using Box = kr2dBoundingBox<double>;

  explicit krBoundingBoxesTree(const std::vector<Box>& boxes);
  // The tree of the boxes of objects that are held by pointers.
  template <class Pointers>
  static krBoundingBoxesTree Build(const Pointers& objects) {
    std::vector<Box> boxes;
    boxes.reserve(objects.size());
    for (const auto& object : objects) boxes.push_back(object->GetBoundingBox());
    return krBoundingBoxesTree(boxes);
  }

  const Box& GetBox(size_t index) const { return nodes_[nodes_.size() / 2 + index]; }

  // Calls visit(index) for each box that meets the searched one, touching included, in ascending order. Empty
  // boxes are never met. A visit that returns true ends the search.
  template <class Visit>
  void Traverse(const Box& searched, Visit&& visit) const {
    TraverseIf([&](const Box& box) { return kr2dBoundingBoxesOverlap(box, searched); }, visit);
  }
  // The same for the boxes that isNear(box) accepts; it accepts every box around one that it accepts.
  template <class IsNear, class Visit>
  void TraverseIf(const IsNear& isNear, Visit&& visit) const;

 private:
  // Node 1 is the root, node k has the children 2 k and 2 k + 1, and the second half are the leaves in the
  // order of the boxes; leaves without one are empty.
  std::vector<Box> nodes_;
};

template <class IsNear, class Visit>
void krBoundingBoxesTree::TraverseIf(const IsNear& isNear, Visit&& visit) const {
  const size_t leaves = nodes_.size() / 2;
  size_t node = 1;
  while (node != 0) {
    if (isNear(nodes_[node]) && nodes_[node].IsInitialized()) {
      if (node < leaves) {
        node *= 2;
        continue;
      }
      if constexpr (std::is_same_v<std::invoke_result_t<Visit&, size_t>, bool>) {
        if (visit(node - leaves)) return;
      } else {
        visit(node - leaves);
      }
    }
    // The next subtree to the right: up from every right child, then over to the sibling.
    while (node % 2 == 1) node /= 2;
    if (node != 0) ++node;
  }
}

}  // namespace cadcam
