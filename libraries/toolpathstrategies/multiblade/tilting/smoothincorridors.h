// Smooths the path of the tool's direction as far as the free directions beside it allow.
#pragma once

#include <vector>

#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"

namespace RotConfSpace {

struct krTiltStop {
  double height;  // along the cut; ascends
  // What is free there. Null where only the path's neighbourhood counts.
  const collMap::krSweepPolySet* map;
};

// The path keeps to what it spans itself within the window to both sides, and a little more. Its azimuths may
// go on beyond pi.
void SmoothInCorridors(const std::vector<krTiltStop>& stops, double window, bool isClosed,
                       std::vector<krAnglePair>& path);

}  // namespace RotConfSpace
