/*
 * Turns the loops of each layer into one record per pocket, links the records into a forest by
 * overlap and distance, and lists them in cutting order. Pockets are known throughout by their
 * index in the vector that SplitIntoPockets returns, so the tree, the orders and the selections
 * hold only for that vector, unchanged. In the outlines x runs round the axis with the period
 * kTurn and y along it, which is why lengths also need the radius.
 */
#include "toolpathstrategies/rotary/pocketorder.h"

#include <algorithm>
#include <numeric>

#include "toolpathstrategies/rotary/createoffsets.h"

namespace kr::Rotary {
namespace {

// All loops of a pocket, islands too, in one tree. The segments are also kept as a list, because
// Overlaps runs through those of one outline and looks them up in the tree of the other.
struct Outline {
  explicit Outline(const StockAndPartSlices& pocket) {
    for (const SegmentVec& loop : pocket.part.GetLoops())
      segments.insert(segments.end(), loop.begin(), loop.end());
    tree = Geometry::BuildSegmentTree(segments, true, 4);
  }

  bool Overlaps(const Outline& other) const {
    if (!kr2dBoundingBoxesOverlap(tree.GetBoundingBox(), other.tree.GetBoundingBox())) return false;
    // The quick tests come first. Contains looks at one point only, but a point inside is already
    // an overlap; outlines that merely cross are found by the search through the segments.
    return Contains(other) || other.Contains(*this) ||
           std::ranges::any_of(other.segments, [&](const Segment& s) {
             return Geometry::ForEachInBox(
                 tree, s.GetBox(), [&](const Segment& t) { return Geometry::SegmentsIntersect(s, t); });
           });
  }
  // For outlines that don't cross. Those that go all round start on the seam, where neither side counts.
  bool Contains(const Outline& other) const {
    // The middle of the first segment, not its start, which may lie on the seam. The other outline
    // needs at least one segment.
    return Geometry::IsPointInLoop(other.segments.front().GetPoint(0.5), tree, kTurn);
  }

  SegmentVec segments;
  Geometry::Tree tree;
};

// Whether it lies beside the seam. Others may go all round.
bool IsClosed(const SegmentVec& loop) {
  // A loop that only touches the seam fails this test too, and so is removed neither as flat nor
  // as repeated.
  return loop.front().start == loop.back().end &&
         std::ranges::all_of(loop, [](const Segment& s) { return 0 < s.end.x && s.end.x < kTurn; });
}

// Walls made of facets have islands beside them that are hardly more than lines. The tool may pass over
// those.
void RemoveFlatIslands(Loops& pocket, double tolerance) {
  const auto isFlat = [&](const SegmentVec& loop) {
    const auto [low, high] = GetLoopsYRange({loop});
    return IsClosed(loop) && high - low < tolerance;
  };
  // The search starts at the second loop: the first bounds the pocket and stays however flat it
  // is. The pocket must have at least one loop.
  pocket.erase(std::remove_if(pocket.begin() + 1, pocket.end(), isFlat), pocket.end());
}

// Small pockets are compared with the larger ones only, not with each other, so two small ones
// side by side both stay. If all are small, none is removed.
void RemoveRepeatedPockets(std::vector<Loops>& pockets, double radius, double tolerance, double smallLength) {
  const auto isSmall = [&](const Loops& pocket) {
    return pocket.size() == 1 && IsClosed(pocket[0]) && Geometry::GetLength(pocket[0], radius) < smallLength;
  };
  if (std::ranges::none_of(pockets, isSmall)) return;
  SegmentVec larger;
  for (const Loops& pocket : pockets) {
    if (isSmall(pocket)) continue;
    for (const SegmentVec& loop : pocket) larger.insert(larger.end(), loop.begin(), loop.end());
  }
  if (larger.empty()) return;
  const Geometry::Tree tree = Geometry::BuildSegmentTree(std::move(larger), true, 8);
  std::erase_if(pockets, [&](const Loops& pocket) {
    // Only the ends of the segments are tested, and a single one that lies farther off keeps the
    // pocket.
    return isSmall(pocket) && std::ranges::all_of(pocket[0], [&](const Segment& s) {
             return Geometry::IsNearSegment(s.end, tree, 2 * tolerance, radius);
           });
  });
}

std::vector<int32_t> GetRoots(const NestingTree& tree) {
  std::vector<int32_t> roots;
  for (size_t i = 0; i < tree.parents.size(); ++i) {
    if (tree.parents[i] == NestingTree::kNoParent) roots.push_back(static_cast<int32_t>(i));
  }
  return roots;
}

}  // namespace

std::vector<StockAndPartSlices> SplitIntoPockets(const std::vector<StockAndPartSlices>& layers,
                                                 double cutTolerance, double smallLength) {
  std::vector<StockAndPartSlices> pockets;
  for (const StockAndPartSlices& layer : layers) {
    std::vector<Loops> found = Geometry::GroupLoopsIntoPockets(layer.part.GetLoops());
    // This goes before the flat islands are removed: a pocket with islands isn't small here, but
    // could become so once they are gone.
    RemoveRepeatedPockets(found, layer.part.GetRadius(), cutTolerance, smallLength);
    for (Loops& loops : found) {
      RemoveFlatIslands(loops, cutTolerance / 2);
      pockets.push_back({SlicerResult(std::move(loops), layer.part.GetRadius(), cutTolerance, {},
                                      layer.part.GetGrooveHeights()),
                         layer.stock, layer.layer});
    }
  }
  return pockets;
}

NestingTree CreatePocketFirstNestingTreeForSlices(const std::vector<StockAndPartSlices>& pockets) {
  const size_t count = pockets.size();
  const std::vector<Outline> outlines(pockets.begin(), pockets.end());
  NestingTree tree{std::vector<uint32_t>(count, NestingTree::kNoParent),
                   std::vector<std::vector<int32_t>>(count), std::vector<uint32_t>(count)};
  std::vector<uint32_t> inwards(count);
  std::iota(inwards.begin(), inwards.end(), 0);
  const auto getDistance = [&](uint32_t i) { return pockets[i].layer.distance; };
  // Stable, so pockets at equal distances keep the order of their indices and the tree is the same
  // on each run.
  std::ranges::stable_sort(inwards, std::ranges::greater(), getDistance);

  std::vector<uint32_t> above;  // the most likely parent first
  for (const uint32_t i : inwards) {
    const auto parent = std::ranges::find_if(above, [&](uint32_t j) {
      // Strictly farther out, so pockets at the same distance never become parents of each other.
      // Comparing distances first also saves the costly overlap test.
      return getDistance(j) > getDistance(i) && outlines[j].Overlaps(outlines[i]);
    });
    if (parent != above.end()) {
      tree.parents[i] = *parent;
      tree.depths[i] = tree.depths[*parent] + 1;
    }
    // Keeps the list falling in depth, with the newest first among equals, which is the nearest
    // since the pockets come from the outside in. With depths 2, 1, 1, 0 a new pocket of depth 1
    // goes in second place.
    above.insert(std::ranges::find_if(above, [&](uint32_t j) { return tree.depths[j] <= tree.depths[i]; }),
                 i);
  }
  for (uint32_t i = 0; i < count; ++i) {
    if (tree.parents[i] != NestingTree::kNoParent)
      tree.children[tree.parents[i]].push_back(static_cast<int32_t>(i));
  }
  return tree;
}

std::vector<int32_t> OrderLevelByLevel(const NestingTree& tree) {
  std::vector<int32_t> order = GetRoots(tree);
  // The order is its own queue and grows while it is read, hence the index: an iterator would not
  // survive the insertion. Roots 0 and 1, with 2 and 3 below 0, give 0, 1, 2, 3.
  for (size_t i = 0; i < order.size(); ++i) {
    const std::vector<int32_t>& children = tree.children[order[i]];
    order.insert(order.end(), children.begin(), children.end());
  }
  return order;
}

std::vector<int32_t> OrderDepthFirst(const NestingTree& tree) {
  std::vector<int32_t> order, stack = GetRoots(tree);
  while (!stack.empty()) {
    const int32_t top = stack.back();
    stack.pop_back();
    order.push_back(top);
    // Children go on top of the stack, so they are taken before the remaining siblings of their
    // parent. Roots 0 and 1, with 2 and 3 below 0, give 1, 0, 3, 2.
    stack.insert(stack.end(), tree.children[top].begin(), tree.children[top].end());
  }
  return order;
}

std::vector<int32_t> SelectRecordsOfKind(const std::vector<int32_t>& order,
                                         const std::vector<StockAndPartSlices>& pockets, int32_t kind) {
  std::vector<int32_t> selected;
  std::ranges::copy_if(order, std::back_inserter(selected),
                       [&](int32_t i) { return pockets[i].layer.kind == kind; });
  return selected;
}

SegmentVec CollectChildTrimContours(const std::vector<int32_t>& children,
                                    const std::vector<StockAndPartSlices>& pockets) {
  SegmentVec contours;
  for (const int32_t child : children) {
    for (const SegmentVec& loop : pockets[child].part.GetUnwrappedLoops())
      contours.insert(contours.end(), loop.begin(), loop.end());
  }
  return contours;
}

}  // namespace kr::Rotary
