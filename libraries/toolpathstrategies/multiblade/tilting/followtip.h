// Flat tips go other ways than the balls that stand for them while cuts are tilted: how sharply the tool
// turns there is another question.
#pragma once

#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"
#include "toolpathstrategies/multiblade/tilting/krtipway.h"

namespace RotConfSpace {

// Whether the tool turns sharply once its tip is lowered onto the layer.
bool DoTipsTurnSharply(const krNewTilter& tilter, const krSlice& slice);

// The way of a tip that goes up to the blade, and how far the tool turns within a short part of it.
struct krTipTurns {
  krTipWay way;
  double sharpest = 0;
};
// The tilter has to know the approach and what the cut goes along.
krTipTurns FollowTip(const krNewTilter& tilter, const krCut& cut);

}  // namespace RotConfSpace
