// Most wheels have many channels that are alike: what is done in one of them serves the others, too.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

// Gives all channels their kinds, while their walls are as they were sliced: what smooths them follows every
// wave of a surface, and makes them differ. The ends of walls lie in the open, and may differ more.
void FindAlikeChannels(krRoughingAreas& areas, double wallTolerance, double endTolerance);

// Whether the cuts of both channels end at the same places, too: something may stand beside one of them.
bool EndAlike(const krDirRoughingArea& channel, const krDirRoughingArea& other, double endTolerance);
// Whether tools lean in both in the same way. The other one has to turn by the angle to lie where the first
// one does.
bool LeanAlike(const krDirRoughingArea& channel, const krDirRoughingArea& other, double turn,
               const krToolPositionCreator& creator);

}  // namespace RotConfSpace
