// A fixed search tree over planar boxes. Take it to find which of them meet another one, or each other; what
// is nearest krbinaryspatialtree.h finds. It answers with the indices of the boxes; what they enclose stays
// with the caller.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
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

  const Box& GetBox(size_t index) const { return nodes_[GetLeaf(index)]; }
  // Around all boxes.
  const Box& GetBox() const { return nodes_[1]; }

  // Calls visit(index) for each box that meets the searched one, touching included, in ascending order. Empty
  // boxes are never met. A visit that returns true ends the search.
  template <class Visit>
  void Traverse(const Box& searched, Visit&& visit) const {
    TraverseIf([&](const Box& box) { return kr2dBoundingBoxesOverlap(box, searched); }, visit);
  }
  // The same for the boxes that isNear(box) accepts; it accepts every box around one that it accepts.
  template <class IsNear, class Visit>
  void TraverseIf(const IsNear& isNear, Visit&& visit) const;

  // The same for the boxes with a higher index than the given one that meet its box.
  template <class Visit>
  void TraverseBehind(size_t index, Visit&& visit) const;

  // Calls visit(other) for each box that comes within the distance of the one with that index along both
  // axes, in no certain order. Asked for every index, each pair comes once.
  template <class Visit>
  void TraversePairs(size_t index, double distance, Visit&& visit) const;

 private:
  size_t GetLeaf(size_t index) const {
    return nodes_.size() / 2 + (leaves_.empty() ? index : leaves_[index]);
  }
  void Build(const std::vector<Box>& boxes);
  bool IsScattered(size_t count) const;
  void SortLeaves(const std::vector<Box>& boxes);

  // The root of the next subtree to the right, 0 behind the last one: up from every right child, then over to
  // the sibling.
  static size_t GetNextSubtree(size_t node) {
    while (node % 2 == 1) node /= 2;
    return node == 0 ? 0 : node + 1;
  }
  // Calls visit(leaf), which returns true to end the walk.
  template <class IsNear, class Visit>
  void Walk(size_t node, const IsNear& isNear, const Visit& visit) const {
    const size_t leaves = nodes_.size() / 2;
    while (node != 0) {
      if (isNear(nodes_[node]) && nodes_[node].IsInitialized()) {
        if (node < leaves) {
          node *= 2;
          continue;
        }
        if (visit(node - leaves)) return;
      }
      node = GetNextSubtree(node);
    }
  }

  // Node 1 is the root, node k has the children 2 k and 2 k + 1, and the second half are the leaves; those
  // without a box are empty.
  std::vector<Box> nodes_;
  // The box of each leaf and the leaf of each box; none where the leaves have the order of the boxes.
  std::vector<uint32_t> order_, leaves_;
};

template <class IsNear, class Visit>
void krBoundingBoxesTree::TraverseIf(const IsNear& isNear, Visit&& visit) const {
  const auto call = [&](size_t index) {
    if constexpr (std::is_same_v<std::invoke_result_t<Visit&, size_t>, bool>) {
      return visit(index);
    } else {
      return visit(index), false;
    }
  };
  if (order_.empty()) return Walk(1, isNear, call);
  std::vector<size_t> found;
  Walk(1, isNear, [&](size_t leaf) { return found.push_back(order_[leaf]), false; });
  std::sort(found.begin(), found.end());
  for (const size_t index : found)
    if (call(index)) return;
}

template <class Visit>
void krBoundingBoxesTree::TraverseBehind(size_t index, Visit&& visit) const {
  const Box& searched = GetBox(index);
  const auto isNear = [&](const Box& box) { return kr2dBoundingBoxesOverlap(box, searched); };
  if (order_.empty()) return Walk(GetNextSubtree(GetLeaf(index)), isNear, visit);
  TraverseIf(isNear, [&](size_t other) { return other > index && visit(other); });
}

template <class Visit>
void krBoundingBoxesTree::TraversePairs(size_t index, double distance, Visit&& visit) const {
  const size_t leaf = GetLeaf(index);
  const Box& box = nodes_[leaf];
  if (!box.IsInitialized()) return;
  Walk(
      GetNextSubtree(leaf), [&](const Box& other) { return kr2dBoundingBoxesOverlap(box, other, distance); },
      [&](size_t other) { return visit(order_.empty() ? other : order_[other]), false; });
}

}  // namespace cadcam
