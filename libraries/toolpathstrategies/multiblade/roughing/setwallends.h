#pragma once

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"

namespace RotConfSpace {

// Gives a channel the t of its walls' ends from the blades at both sides. Without such a blade it keeps what
// it has; with one, the ends of the other wall are open.
void SetWallEnds(const krImpellerLayer& layer, krRoughingArea& area);

}  // namespace RotConfSpace
