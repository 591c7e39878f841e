// How far tools feed where they come down beside what stands out of the hub.
#pragma once

#include <functional>

#include "engine/cuts/tpcuts.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"

namespace RotConfSpace {

// Cuts end there, and a larger mill has ended its own ones before: a corner stands up to the tips or the
// collar's top, of which this job knows nothing. Gives the way up from a place until the ball is above both,
// 0 where no collar is that near. Empty for wheels without collars.
std::function<double(const CIntersectionPoint& place)> FindHeightBesideCollars(const krWheel& wheel,
                                                                               double toolRadius);

}  // namespace RotConfSpace
