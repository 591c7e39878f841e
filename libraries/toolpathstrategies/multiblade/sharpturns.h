// Machines stand still and leave a mark where tools turn far on a short way.
#pragma once

#include "toolpathstrategies/multiblade/krpositiontiltinfo.h"

namespace RotConfSpace {

// Beside each sharp turn, lets further samples of the tilt path take all that is free. Returns whether there
// are any: the path is to be sought again then. The size is the wheel's.
bool LoosenSharpTurns(double size, krCut& cut, krPositionTiltInfos& infos);

// Spreads the turns of a cut that has a sharp one. Nothing is checked.
void LevelSharpTurns(double size, krCut& cut);

}  // namespace RotConfSpace
