// The side tilts at which a tool is free at one place.
#pragma once

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

namespace RotConfSpace {

// From the lowest to the highest one of each interval, in radians and rising order. Empty when the tool is
// free nowhere. Along a cut round a blade, positive tilts lean over the blade.
class krSideTiltReport : public std::vector<std::pair<double, double>> {
 public:
  struct Nearest {
    double tilt;
    double low, high;  // of its interval
  };
  // The free tilt that is closest to this one.
  std::optional<Nearest> FindNearest(double tilt) const {
    std::optional<Nearest> nearest;
    for (const auto& [low, high] : *this) {
      const double inside = std::clamp(tilt, low, high);
      if (!nearest || std::abs(inside - tilt) < std::abs(nearest->tilt - tilt)) nearest = {inside, low, high};
    }
    return nearest;
  }
};

}  // namespace RotConfSpace
