// Turns between cuts of a channel that the tool links without going up.
#pragma once

#include "params/kr5axparams.h"
#include "toolpathstrategies/multiblade/output/krchannelcuts.h"

namespace RotConfSpace {

// Neighbouring cuts are tilted one by one. Where one ends and the next begins beside it, the tool would swing
// round on the short way between them, in full material: it turns along both of them instead, as far as there
// is room for that. The cuts follow each other.
void SpreadTurnsOfLinks(const kr5axParams& params, const krImpellerLayer& layer, double toolDiameter,
                        std::vector<krChannelCut>& cuts);

}  // namespace RotConfSpace
