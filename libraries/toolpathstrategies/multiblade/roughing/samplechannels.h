// Spreads samples over the stock that a layer is to take from its channels.
#pragma once

#include <optional>
#include <vector>

#include "engine/link/krplannedstock.h"
#include "toolpathstrategies/multiblade/cuts/krlayerplan.h"

namespace RotConfSpace {

// On the planned cuts, where the tool's ball has its centre, and above them up to the layer before. The
// channels know their widths.
std::vector<krPlannedStock::Sample> SampleChannels(const krLayerPlan& plan, double layerHeight,
                                                   double toolRadius);

// A point in the stock of the same channels that the layer's cuts leave, in the middle of the longest such
// way. Where only a strip stays beside a wall it lies in there. None where only thin rests stay. The cuts
// are ways of the ball's centre.
std::optional<krPlannedStock::Point> FindUncutPlace(const krLayerPlan& plan, double layerHeight,
                                                    double toolRadius, const krBallWays& cuts);

}  // namespace RotConfSpace
