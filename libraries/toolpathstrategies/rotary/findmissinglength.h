// Tools that are too short for a rotary job.
#pragma once

#include "engine/slicer/krsplittool.h"
#include "toolpathstrategies/rotary/slicebodies.h"

namespace kr::Rotary {

// What the tool lacks to clear the layers as its cutting part alone would. It may take long with fine mills,
// and raises when the host wants to stop.
RotConfSpace::krMissingLength FindMissingLength(const rotary::krRotaryConfig& config,
                                                const RotConfSpace::krSplitTool::MeshPointer& part,
                                                const std::vector<StockAndPartSlices>& slices,
                                                interact::krUpdateHandlerExecutant& progress);

}  // namespace kr::Rotary
