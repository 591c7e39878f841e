// Where the ball that stands for a mill doesn't fit between two blades, so that no cut is planned there.
#pragma once

#include <vector>

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"

namespace RotConfSpace {

// On both flanks beside them, where the layer's planned contacts end there. None on layers that weren't
// sliced.
std::vector<krBarrelContact> FindNarrowPlaces(const krImpellerLayer& layer, double ballRadius);

}  // namespace RotConfSpace
