// Where on a blade the positions of a closed cut are.
#pragma once

#include <vector>

#include "toolpathstrategies/multiblade/cuts/krcut.h"

namespace RotConfSpace {

// The cut passes the points in their order, or all the other way round. At the nearest places to them the
// blade positions are 0, 1, 2 and so on; between these they change evenly. Fewer than three points give 0
// everywhere.
void AssignBladePositions(const std::vector<krToolPosition::Point>& points, krCut& cut);

}  // namespace RotConfSpace
