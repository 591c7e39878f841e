// Flat tips are lowered, lifted and taken up to blades when their cuts have been tilted. Where that holds
// them back, the tool turns on the spot, though its ball didn't.
#pragma once

#include <functional>
#include <vector>

#include "toolpathstrategies/multiblade/tilting/krslicetilter.h"
#include "toolpathstrategies/multiblade/tool/followtool.h"

namespace RotConfSpace {

// For any stretch of a cut, whose heights are set.
using krFollowCut = std::function<std::vector<krToolStop>(const krCut&)>;

// The stops of the whole cut, which is what was followed last. Where the tool would turn on the spot, the cut
// has been tilted anew, as far as there is room for that; else a torn end may have come a little earlier.
// Other cuts may go on from ends that aren't torn: then these keep their directions.
std::vector<krToolStop> FollowEvenly(const krSliceTilter& tilter, krCut& cut, const krFollowCut& follow,
                                     bool keepsEnds);

}  // namespace RotConfSpace
