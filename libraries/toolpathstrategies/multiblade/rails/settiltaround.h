#pragma once

#include "toolpathstrategies/multiblade/cuts/krblade.h"

namespace RotConfSpace {

// Gives all positions the axis to tilt around: the way of the cut from one ball's diameter behind to one
// ahead, along the hub, with few changes on the way. Tools lean away from the blade. Cuts that don't move
// keep what they have.
void DoSetTiltAround(krBlades& blades, double ballRadius);

}  // namespace RotConfSpace
