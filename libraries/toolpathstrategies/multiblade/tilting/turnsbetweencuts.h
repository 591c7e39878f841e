// Sharp turns of paths that are tilted already.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/tilting/krslicetilter.h"

namespace RotConfSpace {

// Each pass over a cut may leave less room along all of it. Within the tilter's short way, turns up to the
// limit stay as they are; beside others a stretch of the cut is tilted anew, if the tool turns less then.
void SpreadTurns(const krSliceTilter& tilter, krCut& cut, double limit);

// Cuts and links are tilted one by one, with given directions at their ends. Where that makes the tool turn,
// a longer stretch of the path is tilted anew, whatever cuts it leads through. A path that goes on from
// another one keeps its first direction.
void SpreadTurnsBetweenCuts(const krSliceTilter& tilter, krBlade& path, double limit,
                            bool keepsStart = false);

}  // namespace RotConfSpace
