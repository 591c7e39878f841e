// Tools that are too short for a rotary job.
#pragma once

#include "engine/slicer/krsplittool.h"
#include "toolpathstrategies/rotary/slicebodies.h"

namespace kr::Rotary {

// How much farther the tool would have to stick out to clear the layers as its cutting part alone would; 0
// where it is long enough.
double FindMissingLength(const rotary::krRotaryConfig& config,
                         const RotConfSpace::krSplitTool::MeshPointer& part,
                         const std::vector<StockAndPartSlices>& slices);

}  // namespace kr::Rotary
