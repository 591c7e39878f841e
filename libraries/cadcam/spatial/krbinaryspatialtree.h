// A static tree of boxes over items that are all known when it is built. Take it where the caller decides
// what is near or wanted, in the plane or in space. To find planar boxes that meet krboundingboxestree.h is
// simpler, and what is nearest to points in space krnearesttree.h finds faster.
//
// Every item is kept once, in an array whose order the build decides; a node owns one stretch of it. Item
// may be an index into the caller's own data: nothing else of it is copied then.
#pragma once

#include <algorithm>
#include <cstdint>
#include <type_traits>
#include <utility>
#include <vector>

#include "mathdef/krboundingbox.h"
#include "misc/threads/krlargearray.h"
#include "misc/threads/krparallelfor.h"

namespace cadcam {

struct krBinarySpatialTreeSettings {
  // True: all items are in the leaves. False: those that reach over a split stay in the node above it.
  bool medianSplitOnly = true;
  // Larger ranges are split; at least 1.
  uint32_t maxLeafSize = 8;
  // Ranges are split along their longer side. In the plane y counts so many times, for angles beside lengths.
  double yScale = 1;
};

namespace detail_ {

// The axis along which the box is longest; the earlier one wins a tie.
template <class T>
int GetSplitAxis(const kr2dBoundingBox<T>& box, double yScale) {
  return box.GetSizeX() < box.GetSizeY() * yScale ? 1 : 0;
}
template <class T>
int GetSplitAxis(const kr3dBoundingBox<T>& box, double /*yScale*/) {
  const krTPoint3d<T> size = box.GetSize();
  if (size.x >= size.y && size.x >= size.z) return 0;
  return size.y >= size.z ? 1 : 2;
}
template <class T>
T GetCoordinate(const krTPoint2d<T>& p, int axis) {
  return axis == 0 ? p.x : p.y;
}
template <class T>
T GetCoordinate(const krTPoint3d<T>& p, int axis) {
  return p[axis];
}

}  // namespace detail_

template <class Item, class Box>
class krBinarySpatialTree {
 public:
  krBinarySpatialTree() = default;

  // boxOf(item) gives the box of an item; it is called often, from several threads for large trees, and only
  // while the tree is built.
  template <class BoxOf>
  krBinarySpatialTree(std::vector<Item> items, const BoxOf& boxOf,
                      const krBinarySpatialTreeSettings& settings = {})
      : items_(std::move(items)) {
    KR_ASSERT(settings.maxLeafSize > 0 && items_.size() < kNone);
    const auto size = static_cast<uint32_t>(items_.size());
    if (size > kShare) {
      CreateInShares(boxOf, settings);
      return;
    }
    nodes_.reserve(size / settings.maxLeafSize * 4);
    std::vector<Keyed> keyed(size);
    CreateNode(0, size, boxOf, settings, keyed, nodes_);
  }

  bool IsEmpty() const { return nodes_.empty(); }
  // Items of one node stand side by side: who keeps their data in the same order reads it faster.
  std::vector<Item>& GetItems() { return items_; }
  const std::vector<Item>& GetItems() const { return items_; }
  // The box of all items; the empty box without any.
  Box GetBoundingBox() const { return nodes_.empty() ? Box() : nodes_[0].box; }

  size_t GetNodeCount() const { return nodes_.size(); }
  struct Range {
    uint32_t node, first, last;
  };
  // The nodes with no more than so many items below them, and which of the items those are. The tree must
  // split at the median only.
  std::vector<Range> GetSmallNodes(uint32_t mostItems) const {
    std::vector<Range> small;
    if (!nodes_.empty()) AddSmallNodes(0, mostItems, small);
    return small;
  }

  // Hands over the items near something, nearer boxes first. distanceTo(box) is a lower bound for the items
  // in the box; boxes beyond limit(), which may shrink on the way, are left out.
  template <class DistanceTo, class Limit, class Visitor>
  void VisitNearest(const DistanceTo& distanceTo, const Limit& limit, const Visitor& visit) const {
    if (!nodes_.empty()) VisitNearestBelow(0, distanceTo, limit, visit);
  }

  // The same for pairs of items of this tree and another: distanceTo(box, other's box) is a lower bound for
  // the pairs. Both trees must split at the median only.
  template <class DistanceTo, class Limit, class Visitor>
  void VisitNearestPairs(const krBinarySpatialTree& other, const DistanceTo& distanceTo, const Limit& limit,
                         const Visitor& visit) const {
    if (IsEmpty() || other.IsEmpty() || !(distanceTo(nodes_[0].box, other.nodes_[0].box) <= limit())) return;
    VisitPairsBelow(0, other, 0, distanceTo, limit, visit);
  }

  // Walks down the nodes whose box isWanted(box) accepts, or isWanted(box, node's number), and hands over
  // their items; visit(item) returns true to stop. Returns whether it was stopped.
  template <class IsWanted, class Visitor>
  bool Visit(const IsWanted& isWanted, Visitor&& visit) const {
    return VisitNode(0, isWanted, visit);
  }

 private:
  static constexpr uint32_t kNone = 0xFFFFFFFF;
  struct Node {
    Box box;
    uint32_t child[2];
    uint32_t first, last;  // its own items
  };

  using Coordinate = decltype(detail_::GetCoordinate(std::declval<Box>().min, 0));
  struct Keyed {
    Coordinate low;
    Item item;
  };
  // A range of items with its nodes, which are counted from its first.
  struct Share {
    uint32_t first, last;
    std::vector<Node> nodes;
    uint32_t halves = 0;      // the first of two shares that lie below the only node
    uint32_t number = kNone;  // of the first node in the tree; none without any
  };
  // Larger ranges are halved first and their halves built at once.
  static constexpr uint32_t kShare = 10'000;

  template <class BoxOf>
  void CreateInShares(const BoxOf& boxOf, const krBinarySpatialTreeSettings& settings) {
    std::vector<Share> shares{{0, static_cast<uint32_t>(items_.size()), {}}};
    auto keyed = misc::MakeLargeArray<Keyed>(items_.size());
    for (size_t begin = 0; begin < shares.size();) {
      const size_t end = shares.size();
      misc::krParallelFor({.chunkSize = 1}, static_cast<int32_t>(begin), static_cast<int32_t>(end),
                          [&](int32_t i) {
                            Share& share = shares[i];
                            if (share.last - share.first > std::max(kShare, settings.maxLeafSize)) {
                              share.nodes = {SplitRange(share.first, share.last, boxOf, settings, keyed)};
                            } else {
                              CreateNode(share.first, share.last, boxOf, settings, keyed, share.nodes);
                            }
                          });
      for (; begin < end; ++begin) {
        const auto [first, last] = std::pair(shares[begin].first, shares[begin].last);
        if (last - first <= std::max(kShare, settings.maxLeafSize)) continue;
        const Node node = shares[begin].nodes[0];
        shares[begin].halves = static_cast<uint32_t>(shares.size());
        shares.push_back({first, node.first, {}});
        shares.push_back({node.last, last, {}});
      }
    }
    uint32_t count = 0;
    NumberShares(shares, 0, count);
    nodes_ = misc::MakeLargeArray<Node>(count);
    misc::krParallelForEach({.chunkSize = 1}, shares, [&](const Share& share) {
      for (size_t k = 0; k < share.nodes.size(); ++k) {
        Node& node = nodes_[share.number + k] = share.nodes[k];
        for (uint32_t& child : node.child) child += child == kNone ? 0 : share.number;
      }
      if (share.halves)
        SetChildren(nodes_[share.number], shares[share.halves].number, shares[share.halves + 1].number);
    });
  }

  // In the order in which one thread creates the nodes.
  static void NumberShares(std::vector<Share>& shares, uint32_t index, uint32_t& count) {
    Share& share = shares[index];
    if (share.nodes.empty()) return;
    share.number = count;
    count += static_cast<uint32_t>(share.nodes.size());
    if (share.halves == 0) return;
    NumberShares(shares, share.halves, count);
    NumberShares(shares, share.halves + 1, count);
  }

  static void SetChildren(Node& node, uint32_t lower, uint32_t upper) {
    if (lower == kNone) std::swap(lower, upper);
    node.child[0] = lower;
    node.child[1] = upper;
  }

  // Halving keeps the recursion below 33 levels.
  template <class BoxOf>
  uint32_t CreateNode(uint32_t first, uint32_t last, const BoxOf& boxOf,
                      const krBinarySpatialTreeSettings& settings, std::vector<Keyed>& keyed,
                      std::vector<Node>& nodes) {
    if (first == last) return kNone;
    const auto number = static_cast<uint32_t>(nodes.size());
    if (last - first <= settings.maxLeafSize) {
      Box box;
      for (uint32_t i = first; i < last; ++i) box.Extend(boxOf(items_[i]));
      nodes.push_back({box, {kNone, kNone}, first, last});
      return number;
    }
    nodes.push_back(SplitRange(first, last, boxOf, settings, keyed));
    const auto [ownFirst, ownLast] = std::pair(nodes[number].first, nodes[number].last);
    const uint32_t lower = CreateNode(first, ownFirst, boxOf, settings, keyed, nodes);
    const uint32_t upper = CreateNode(ownLast, last, boxOf, settings, keyed, nodes);
    SetChildren(nodes[number], lower, upper);
    return number;
  }

  // Brings the items below the median in front of it and returns the node with the range that it keeps.
  template <class BoxOf>
  Node SplitRange(uint32_t first, uint32_t last, const BoxOf& boxOf,
                  const krBinarySpatialTreeSettings& settings, std::vector<Keyed>& keyed) {
    // Items may be long: where they all begin at the same place a split would part nothing.
    Box box, starts;
    for (uint32_t i = first; i < last; ++i) {
      Box start = boxOf(items_[i]);
      box.Extend(start);
      start.max = start.min;
      starts.Extend(start);
    }
    const int axis = detail_::GetSplitAxis(starts, settings.yScale);
    // Side by side the places are compared much faster.
    for (uint32_t i = first; i < last; ++i) {
      const Coordinate low = detail_::GetCoordinate(boxOf(items_[i]).min, axis);
      keyed[i] = {low, std::move(items_[i])};
    }
    const uint32_t middle = first + ((last - first + 1) >> 1);
    const auto own = keyed.begin() + first, end = keyed.begin() + last;
    std::nth_element(own, keyed.begin() + middle, end,
                     [](const Keyed& a, const Keyed& b) { return a.low < b.low; });
    const Coordinate split = keyed[middle].low;
    const auto begin = items_.begin();
    std::transform(own, end, begin + first, [](Keyed& k) { return std::move(k.item); });
    if (settings.medianSplitOnly) return {box, {kNone, kNone}, middle, middle};
    const auto kept = std::partition(begin + first, begin + middle, [&](const Item& item) {
      return detail_::GetCoordinate(boxOf(item).max, axis) <= split;
    });
    return {box, {kNone, kNone}, static_cast<uint32_t>(kept - begin), middle};
  }

  template <class DistanceTo, class Limit, class Visitor>
  void VisitNearestBelow(uint32_t number, const DistanceTo& distanceTo, const Limit& limit,
                         const Visitor& visit) const {
    const Node& node = nodes_[number];
    for (uint32_t i = node.first; i < node.last; ++i) visit(items_[i]);
    uint32_t near = node.child[0], far = node.child[1];
    if (near == kNone) return;
    auto nearDistance = distanceTo(nodes_[near].box);
    if (far != kNone) {
      auto farDistance = distanceTo(nodes_[far].box);
      if (farDistance < nearDistance) {
        std::swap(near, far);
        std::swap(nearDistance, farDistance);
      }
      if (nearDistance <= limit()) VisitNearestBelow(near, distanceTo, limit, visit);
      if (farDistance <= limit()) VisitNearestBelow(far, distanceTo, limit, visit);
    } else if (nearDistance <= limit()) {
      VisitNearestBelow(near, distanceTo, limit, visit);
    }
  }

  // Halves the node with the larger box.
  template <class DistanceTo, class Limit, class Visitor>
  void VisitPairsBelow(uint32_t number, const krBinarySpatialTree& other, uint32_t otherNumber,
                       const DistanceTo& distanceTo, const Limit& limit, const Visitor& visit) const {
    const Node &mine = nodes_[number], &theirs = other.nodes_[otherNumber];
    const bool isLeaf = mine.child[0] == kNone, isOtherLeaf = theirs.child[0] == kNone;
    if (isLeaf && isOtherLeaf) {
      for (uint32_t i = mine.first; i < mine.last; ++i) {
        for (uint32_t j = theirs.first; j < theirs.last; ++j) visit(items_[i], other.items_[j]);
      }
      return;
    }
    const bool isMineHalved =
        isOtherLeaf || (!isLeaf && mine.box.GetDiagonalLength() >= theirs.box.GetDiagonalLength());
    struct Pair {
      uint32_t number, otherNumber;
      decltype(distanceTo(mine.box, theirs.box)) distance;
    };
    const auto makePair = [&](int child) {
      const uint32_t i = isMineHalved ? mine.child[child] : number;
      const uint32_t j = isMineHalved ? otherNumber : theirs.child[child];
      return Pair{i, j, distanceTo(nodes_[i].box, other.nodes_[j].box)};
    };
    Pair near = makePair(0), far = makePair(1);
    if (far.distance < near.distance) std::swap(near, far);
    for (const Pair& pair : {near, far}) {
      if (pair.distance <= limit()) {
        VisitPairsBelow(pair.number, other, pair.otherNumber, distanceTo, limit, visit);
      }
    }
  }

  std::pair<uint32_t, uint32_t> AddSmallNodes(uint32_t number, uint32_t mostItems,
                                              std::vector<Range>& small) const {
    const Node& node = nodes_[number];
    std::pair range(node.first, node.last);
    if (node.child[0] != kNone) range = AddSmallNodes(node.child[0], mostItems, small);
    if (node.child[1] != kNone) range.second = AddSmallNodes(node.child[1], mostItems, small).second;
    if (range.second - range.first <= mostItems) small.push_back({number, range.first, range.second});
    return range;
  }

  template <class IsWanted, class Visitor>
  bool VisitNode(uint32_t number, const IsWanted& isWanted, Visitor& visit) const {
    if (number >= nodes_.size()) return false;
    const Node& node = nodes_[number];
    if constexpr (std::is_invocable_v<const IsWanted&, const Box&, uint32_t>) {
      if (!isWanted(node.box, number)) return false;
    } else {
      if (!isWanted(node.box)) return false;
    }
    if (VisitNode(node.child[0], isWanted, visit)) return true;
    for (uint32_t i = node.first; i < node.last; ++i) {
      if (visit(items_[i])) return true;
    }
    return VisitNode(node.child[1], isWanted, visit);
  }

  std::vector<Node> nodes_;
  std::vector<Item> items_;
};

}  // namespace cadcam
