// The side tilts at which a tool is free at one place.
#pragma once

#include <utility>
#include <vector>

namespace RotConfSpace {

// From the lowest to the highest one of each interval, in radians and rising order. Empty when the tool is
// free nowhere.
class krSideTiltReport : public std::vector<std::pair<double, double>> {};

}  // namespace RotConfSpace
