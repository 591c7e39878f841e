// Which cuts clear a channel, and in which order.
#pragma once

#include <cstdint>
#include <vector>

#include "params/kr5axparams.h"
#include "toolpathstrategies/multiblade/cuts/krchannelcut.h"

namespace RotConfSpace {

struct krRoughingLayer {
  double height = 0;             // to the layer above
  bool isFinalCutLayer = false;  // made for final cuts only
};

// The second direction starts at the leading edge. The first cut takes the start side, which is changed to
// that of the next channel's. A channel without a number of cuts raises.
std::vector<krPlannedCut> PlanRoughingCuts(const kr5axParams& params, const krRoughingArea& area,
                                           const krRoughingLayer& layer, bool& startSide);

}  // namespace RotConfSpace
