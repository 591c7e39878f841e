// Tools turn evenly where a path goes on from one cut to the next.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"

namespace RotConfSpace {

// Cuts and links are tilted one by one, with given directions at their ends. Where that makes the tool turn,
// a longer stretch of the path is tilted anew, whatever cuts it leads through, if it can do with less. Within
// the tilter's short way, turns up to the limit stay as they are.
void SpreadTurnsBetweenCuts(const krNewTilterInterface& tilter, krBlade& path, double limit);

}  // namespace RotConfSpace
