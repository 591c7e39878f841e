// How a helical path goes over from one layer to the next.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayerinfo.h"

namespace RotConfSpace {

// A layer between the two begins at the last position of the first one, and ends at the first position of the
// second one. False, and nothing is changed, when one of them has no cuts.
bool SetEnds(krImpellerLayer& from, krImpellerLayer& to,
             std::optional<krImpellerLayerInfo::Transition>& transition);

// Where the way to each layer leads down from the one before. These places lie one below the other: so turns
// are as far apart as the layers, however much longer one is than that above.
std::vector<krImpellerLayerInfo::Transition::Ramp> PlaceRamps(const krMultiLayerRotConfSpace::Layers& layers);

// The way between these ends that leaves the first layer smoothly and joins the second one in the same
// way, as a blade with one cut. Empty where a layer has no such way.
std::shared_ptr<krBlade> CreateHelicalTransition(krImpellerLayer& from, krImpellerLayer& to,
                                                 const krImpellerLayerInfo::Transition& transition);

// On its way the tool turns from how it leans in one layer to how it leans in the next. Where that makes a
// sharp turn, the ends of both layers are tilted once more, together with the way. Returns whether it did.
bool SpreadTurnsOfTransition(krImpellerLayer& from, krImpellerLayer& between, krImpellerLayer& to);

}  // namespace RotConfSpace
