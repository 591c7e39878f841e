// Where the tool should point at each position of a cut, before the path between these directions is sought.
#pragma once

#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"

namespace RotConfSpace {

// Positions with a map of free directions get the side tilt nearest to the wanted one, connected with those
// of their neighbours; or the free direction nearest to the one they have. The others are filled in between.
void ReduceMaps(const krNewTilter& tilter, krCut& cut, krPositionTiltInfos& infos);

}  // namespace RotConfSpace
