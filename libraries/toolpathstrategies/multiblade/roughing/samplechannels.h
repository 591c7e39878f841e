// Spreads samples over the stock that a layer is to take from its channels.
#pragma once

#include <optional>
#include <vector>

#include "engine/link/krplannedstock.h"
#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

// On the planned cuts, where the tool's ball has its centre, and above them up to the layer before. The areas
// are as they were before tilting took something out, with their widths.
std::vector<krPlannedStock::Sample> SampleChannels(const krRoughingAreas& areas,
                                                   const misc::krAutoPointer<krToolPositionCreator>& creator,
                                                   double layerHeight, double toolRadius);

// A point in the stock of the same channels that lies below the tool's ball where the layer's cuts don't
// come: in the middle of the longest such way. The cuts are ways of the ball's centre.
std::optional<krPlannedStock::Point> FindUncutPlace(const krRoughingAreas& areas,
                                                    const misc::krAutoPointer<krToolPositionCreator>& creator,
                                                    double layerHeight, double toolRadius,
                                                    const std::vector<cadcam::kr3dPolyLine<double>>& cuts);

}  // namespace RotConfSpace
