#pragma once

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayerinfo.h"

namespace RotConfSpace {

// Opens the rounds of a layer where its helix comes from the layer before and where it goes over to the next
// one. The layer keeps the way between these two places, along its last cut, unless it leads from one layer
// to the next itself.
void DoOpenHelicalCuts(const krImpellerLayerInfo& info, krImpellerLayer& layer);

}  // namespace RotConfSpace
