// Below a shroud the tool comes in from the inlet or from the outlet, and no turn leads from one to the
// other. Paths would leap between any two samples, and be refined pass after pass wherever they do.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "collision/collmap/krsweeppolyset.h"

namespace RotConfSpace {

// The free directions at a height of a cut.
struct krMapAtHeight {
  double height;
  const collMap::krSweepPolySet* map;
  bool followsLast = false;  // all of it counts as reached from the sample before
};

// Looks for the first place that no tool passes, however it has leant since the first sample: what is free
// for it ends there, and all else lies farther off than it can turn at this rate, in radians a length.
// Returns the height half way between there and where the way begins that goes on: towards their ends both
// get narrow. Maps between the samples are asked for where they are needed; an empty one ends the search.
std::optional<double> FindSplitOfDeadEnd(
    const std::vector<krMapAtHeight>& samples, double fastestTurn,
    const std::function<collMap::krSweepPolySet(double height)>& makeMap);

}  // namespace RotConfSpace
