// Which places of a blade have positions in the layers made so far.
#pragma once

#include <set>

#include "cadcam/geometry/kr3dline.h"

namespace RotConfSpace {

class krBladePointDistributionData {
 public:
  cadcam::kr3dLine<double> chord;   // of the blade in the last layer, by which it's found again
  std::set<double> bladePositions;  // 0 to 4
};

}  // namespace RotConfSpace
