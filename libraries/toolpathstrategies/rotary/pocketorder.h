// Pockets of all layers, and the order in which they are cut: what lies over a pocket comes first.
#pragma once

#include "toolpathstrategies/rotary/slicebodies.h"

namespace kr::Rotary {

// A record for each pocket of each layer, in the order of the layers. Outlines shorter than the length are
// left out where others pass within two tolerances: walls made of facets have such places beside them.
std::vector<StockAndPartSlices> SplitIntoPockets(const std::vector<StockAndPartSlices>& layers,
                                                 double cutTolerance, double smallLength);

// The parent of a pocket overlaps it and lies farther out. Of several it is the one with the most pockets
// above it, then the nearest.
using NestingTree = Geometry::LoopNesting;
NestingTree CreatePocketFirstNestingTreeForSlices(const std::vector<StockAndPartSlices>& pockets);

// The numbers of all pockets, parents before their children.
std::vector<int32_t> OrderLevelByLevel(const NestingTree& tree);
// Each pocket with all that lies below it, before the next one. The last comes first.
std::vector<int32_t> OrderDepthFirst(const NestingTree& tree);
// Those of the order whose layers are of the kind.
std::vector<int32_t> SelectRecordsOfKind(const std::vector<int32_t>& order,
                                         const std::vector<StockAndPartSlices>& pockets, int32_t kind);

// Around all that is cut below a pocket.
SegmentVec CollectChildTrimContours(const std::vector<int32_t>& children,
                                    const std::vector<StockAndPartSlices>& pockets);

}  // namespace kr::Rotary
