// The tilt path for cuts along which the tool would have to turn too fast from one target to the next.
#pragma once

#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"

namespace RotConfSpace {

// Of all paths through the maps of the samples that turn evenly, the one that leaves the lead and the targets
// least. False, and nothing changed, when there is none. A cut that had one before, and whose maps have
// changed a little, keeps near it. The steps in which the tool passes a short way begin at 1; where it has to
// turn faster, it takes more of them. They stay for the next call for the same cut, as maps don't grow: what
// failed before isn't tried again.
bool TurnEvenly(const krNewTilter& tilter, krCut& cut, krPositionTiltInfos& infos, bool isClosed,
                bool isEvenAlready, int& steps);

}  // namespace RotConfSpace
