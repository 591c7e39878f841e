// Many segments in a tree: which of them cross a line, whether a point lies in their loops, and which loop
// lies in which.
#pragma once

#include <limits>

#include "cadcam/spatial/krbinaryspatialtree.h"
#include "toolpathstrategies/rotary/unrolled/wrappedplane.h"

namespace kr::Rotary::Geometry {

using Tree = cadcam::krBinarySpatialTree<Segment, Box>;
// A width that no segment has.
inline constexpr double kNoWidth = std::numeric_limits<double>::max();

// The settings of the spatial tree say what they mean.
Tree BuildSegmentTree(SegmentVec segments, bool splitAtMedian, uint32_t leafCapacity);

// Calls visitor(segment) for the segments of all leaves that meet the box, until it returns true. Says
// whether it did.
template <class Visitor>
bool ForEachInBox(const Tree& tree, const Box& box, Visitor&& visitor) {
  return tree.Visit([&](const Box& other) { return kr2dBoundingBoxesOverlap(other, box); }, visitor);
}

// An empty tree raises.
Segment GetFirstItem(const Tree& tree);

// Appends the segments in the tree that meet the given one.
void CollectCrossingSegments(const Tree& tree, const Segment& segment, SegmentVec& crossing);

// Whether the point lies inside the loops in the tree, by the even-odd rule, or on one of them. Segments of
// the given width don't count: in angle space those over a whole turn are seams.
bool IsPointInLoop(const Point& point, const Tree& tree, double ignoredWidth);

// Whether a segment of the tree, which is in angle space, passes the point so closely, measured at the
// radius.
bool IsNearSegment(const Point& point, const Tree& tree, double distance, double radius);

struct LoopNesting {
  static constexpr uint32_t kNoParent = 0xFFFFFFFF;
  std::vector<uint32_t> parents;               // the innermost loop around each
  std::vector<std::vector<int32_t>> children;  // in ascending order
  std::vector<uint32_t> depths;                // 0 for the outermost
};

// A loop lies in another one if the middle of one of its segments does. Of loops that lie in each other, the
// first is the outer one.
LoopNesting BuildLoopNesting(const Loops& loops, double ignoredWidth);

// Each outline with the islands in it. Outlines on islands are entries of their own.
std::vector<Loops> GroupLoopsIntoPockets(const Loops& loops);

}  // namespace kr::Rotary::Geometry
