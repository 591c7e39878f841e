/*
 * Sorts segments into a spatial tree and answers questions on their loops: what crosses a segment,
 * whether a point lies inside, what passes near, and which loop lies in which. Queries walk the
 * tree through ForEachInBox, whose visitor ends the walk by returning true. BuildLoopNesting makes
 * a tree for each loop, tests one point of each against the other trees and picks the parents from
 * that. GroupLoopsIntoPockets reads outlines and islands off the depths.
 */
#include "toolpathstrategies/rotary/unrolled/segmenttree.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "cadcam/spatial/sideofline.h"

namespace kr::Rotary::Geometry {
namespace {

// For each loop those around it, in ascending order.
std::vector<std::vector<uint32_t>> FindLoopsAround(const std::vector<Tree>& trees, double ignoredWidth) {
  std::vector<Point> middles;
  // One point stands for the whole loop. An empty loop raises here.
  for (const Tree& tree : trees) middles.push_back(GetFirstItem(tree).GetPoint(0.5));
  const auto isIn = [&](size_t inner, size_t outer) {
    return IsPointInLoop(middles[inner], trees[outer], ignoredWidth);
  };
  std::vector<std::vector<uint32_t>> around(trees.size());
  for (uint32_t i = 0; i < trees.size(); ++i) {
    for (uint32_t j = 0; j < trees.size(); ++j) {
      // Loops that coincide lie in each other, as points on a loop count as inside. Of such a pair
      // 0 and 1, only loop 1 gets the other one into its list.
      if (i != j && isIn(i, j) && (j < i || !isIn(j, i))) around[i].push_back(j);
    }
  }
  return around;
}

}  // namespace

Tree BuildSegmentTree(SegmentVec segments, bool splitAtMedian, uint32_t leafCapacity) {
  // Beside the length of a part all angles are small: both count in the segments' own measures.
  constexpr double kLeast = 1e-100;
  // The sums start above zero, so that the ratio below is defined without segments or with level
  // ones alone.
  double width = kLeast, height = kLeast;
  for (const Segment& s : segments) {
    width += std::abs(s.end.x - s.start.x);
    height += std::abs(s.end.y - s.start.y);
  }
  return {std::move(segments),
          [](const Segment& s) { return s.GetBox(); },
          {.medianSplitOnly = splitAtMedian, .maxLeafSize = leafCapacity, .yScale = width / height}};
}

Segment GetFirstItem(const Tree& tree) {
  Segment first;
  const auto take = [&](const Segment& s) { return first = s, true; };
  if (tree.Visit([](const Box&) { return true; }, take)) return first;
  throw misc::krException(0, L"kr::Rotary::Geometry::Tree::GetFirstItem: The tree was empty");
}

void CollectCrossingSegments(const Tree& tree, const Segment& segment, SegmentVec& crossing) {
  ForEachInBox(tree, segment.GetBox(), [&](const Segment& other) {
    if (SegmentsIntersect(segment, other)) crossing.push_back(other);
    return false;
  });
}

// Counts the segments above the point.
bool IsPointInLoop(const Point& point, const Tree& tree, double ignoredWidth) {
  if (tree.IsEmpty()) return false;
  // The search box is an upright line from the point to the top of the tree. For points above the
  // tree the maximum keeps it from turning upside down.
  const Box above(point, {point.x, std::max(point.y, tree.GetBoundingBox().max.y)});
  bool isInside = false;
  const bool isOnLoop = ForEachInBox(tree, above, [&](const Segment& s) {
    const auto [low, high] = std::minmax(s.start.x, s.end.x);
    // With kNoWidth as the ignored width, no segment is skipped for its width.
    if (point.x < low || point.x > high || std::abs(high - low - ignoredWidth) <= 1e-12) return false;
    if (low == high) {
      const auto [bottom, top] = std::minmax(s.start.y, s.end.y);
      return bottom <= point.y && point.y <= top;
    }
    const bool runsRight = s.start.x < s.end.x;
    const int side = cadcam::GetSideOfLine(runsRight ? s.start : s.end, runsRight ? s.end : s.start, point);
    // The right end is left out, so that a corner shared by two segments counts once: at x = 1, of
    // segments over 0 to 1 and 1 to 2 the second one toggles.
    if (side < 0 && point.x < high) isInside = !isInside;
    return side == 0;
  });
  return isOnLoop || isInside;
}

bool IsNearSegment(const Point& point, const Tree& tree, double distance, double radius) {
  const double width = distance / radius;
  // A point at 0.01 is also near a segment that ends at the seam a whole turn on.
  return std::ranges::any_of(std::array{0.0, -kTurn, kTurn}, [&](double turn) {
    const Point p(point.x + turn, point.y), scaled(p.x * radius, p.y);
    const Box box({p.x - width, p.y - distance}, {p.x + width, p.y + distance});
    return ForEachInBox(tree, box, [&](const Segment& s) {
      const Segment inLengthSpace{{s.start.x * radius, s.start.y}, {s.end.x * radius, s.end.y}};
      return ClosestPointParameter(inLengthSpace, scaled).squaredDistance <= distance * distance;
    });
  });
}

LoopNesting BuildLoopNesting(const Loops& loops, double ignoredWidth) {
  std::vector<Tree> trees;
  for (const SegmentVec& loop : loops) trees.push_back(BuildSegmentTree(loop, true, 16));
  const auto around = FindLoopsAround(trees, ignoredWidth);
  LoopNesting nesting{std::vector<uint32_t>(loops.size(), LoopNesting::kNoParent),
                      std::vector<std::vector<int32_t>>(loops.size()), std::vector<uint32_t>(loops.size())};
  // The innermost one has the most others around it, but fewer than the loop itself: so the way up always
  // ends.
  for (size_t i = 0; i < loops.size(); ++i) {
    uint32_t& parent = nesting.parents[i];
    // For squares of half sides 1, 3 and 2 the first has both others around it. The third has one
    // around itself, the second none, so the third becomes the parent.
    for (const uint32_t j : around[i]) {
      if (around[j].size() >= around[i].size()) continue;
      if (parent == LoopNesting::kNoParent || around[j].size() > around[parent].size()) parent = j;
    }
    if (parent != LoopNesting::kNoParent) nesting.children[parent].push_back(static_cast<int32_t>(i));
  }
  for (size_t i = 0; i < loops.size(); ++i) {
    for (uint32_t j = nesting.parents[i]; j != LoopNesting::kNoParent; j = nesting.parents[j])
      ++nesting.depths[i];
  }
  return nesting;
}

std::vector<Loops> GroupLoopsIntoPockets(const Loops& loops) {
  const LoopNesting nesting = BuildLoopNesting(loops, kTurn);
  std::vector<Loops> pockets;
  for (size_t i = 0; i < loops.size(); ++i) {
    // Odd depths are islands, which go along with the outline directly around them.
    if (nesting.depths[i] % 2 == 1) continue;
    Loops& pocket = pockets.emplace_back(1, loops[i]);
    for (const int32_t child : nesting.children[i]) pocket.push_back(loops[child]);
  }
  return pockets;
}

}  // namespace kr::Rotary::Geometry
