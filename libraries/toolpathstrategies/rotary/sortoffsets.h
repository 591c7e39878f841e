// The order in which the paths of one radius are cut.
//
// Paths are in angle space; distances are measured at the radius.
#pragma once

#include "toolpathstrategies/rotary/unrolled/wrappedplane.h"

namespace kr::Rotary {

// A path and those of the offset before it that come near it.
struct DependencyNode {
  const SegmentVec* item;
  std::vector<uint32_t> dependencies;  // numbers of nodes, ascending
};

// A node for each path, offset by offset. A path depends on others if one of its segments starts within the
// distance of them. The nodes refer to the offsets.
std::vector<DependencyNode> BuildLayerDependencies(const Offsets& offsets, double maxDistance, double radius);

// A closed path begun at a place within one of its segments, or any path reversed.
SegmentVec StartLoopAt(SegmentVec path, size_t segment, double parameter, bool reversed);

}  // namespace kr::Rotary

namespace rotary {

struct SortedCut {
  kr::Rotary::SegmentVec segments;
  bool reversed;
};
using Region = std::vector<SortedCut>;
using Pocket = std::vector<Region>;

struct SortSettings {
  double maxDistance;  // between a path and the one outside of it
  double radius;
  bool mayReverse = false;  // open paths, all but the first
};

// Rings come from the inside out, and of those that are free to go the nearest one is next. A region is cut
// without a break in this order, and a pocket holds the regions inside one outermost path.
std::vector<Pocket> SortOffsets(const kr::Rotary::Offsets& offsets, const SortSettings& settings);

}  // namespace rotary
