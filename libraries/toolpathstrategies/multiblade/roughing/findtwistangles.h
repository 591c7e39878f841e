// Finds by how much the channels of a layer turn away from the meridian.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

// Measured between the longest sides of the layer's blades. Gives the angle to the layer, and a smoother one
// to the creator of positions; that one may go back to 0 at the ends of the channels. Changes nothing without
// sides.
void DoFindTwistAngles(krImpellerLayer& layer, krToolPositionCreator& creator, double toolRadius,
                       bool fadesOut);

}  // namespace RotConfSpace
