// Follows flat tips along one of several alike cuts only: the others are passed on the same way, turned.
#pragma once

#include <functional>
#include <map>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/finishing/alikeblades.h"
#include "toolpathstrategies/multiblade/output/krcutconverter.h"

namespace RotConfSpace {

// Sorts blades of the layer by kind: along those of one kind, the tips stand alike.
std::vector<krBladeKind> FindAlikeForTips(const krBlades& blades, const krImpellerLayer& layer,
                                          double tolerance);
// Where the tool stands there.
std::vector<krToolStop> TurnStops(const std::vector<krToolStop>& stops, const krToolPositionCreator& creator,
                                  double turn);

// The ways along all cuts round the layer's blades. They are looked for where no other blade has the same,
// and where a clamp is in the way of the one or the other. Other tools stand where their ball does, which is
// known sooner than which blades are alike.
std::map<const krCut*, krCutConverter::Way> FindWays(const krImpellerLayer& layer, double tolerance,
                                                     const std::function<krCutConverter::Way(krCut&)>& find);

}  // namespace RotConfSpace
