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

// A point in the stock of the same channels that lies below the tool's ball where the layer's cuts don't
// come: in the middle of the longest such way. The cuts are ways of the ball's centre.
std::optional<krPlannedStock::Point> FindUncutPlace(const krLayerPlan& plan, double layerHeight,
                                                    double toolRadius, const krBallWays& cuts);

}  // namespace RotConfSpace
