// Tools turn evenly where a channel's path goes on from one cut to the next.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"

namespace RotConfSpace {

// Cuts and links are tilted one by one, with given directions at their ends. Where that makes the tool turn,
// a longer stretch of the path is tilted anew, whatever cuts it leads through, if it can do with less.
void SpreadTurnsBetweenCuts(const krNewTilterInterface& tilter, krBlade& channel);

}  // namespace RotConfSpace
