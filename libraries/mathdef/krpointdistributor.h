// Places values along an interval, as close as each place asks for.
#pragma once

#include <span>
#include <vector>

#include "platform/os/krexport.h"

namespace cadcam {

struct KR_EXPORT krPointDistributor {
  // The largest distance to the next value. Between samples it changes evenly; beyond them it stays. Samples
  // ascend. None, or a distance that isn't positive, raises, and so do more than 10 million values.
  struct Spacing {
    double position, distance;
  };

  // From the start in the longest steps allowed, times the scale, to the first value at or beyond the end.
  static std::vector<double> DistributePointsInternal(double start, double end,
                                                      std::span<const Spacing> spacing, double scale = 1);
  // As many values as that takes, with all steps shortened alike so that the last one is the end.
  static std::vector<double> DistributePointsScaled(double start, double end,
                                                    std::span<const Spacing> spacing, double scale = 1);
  // The same, where some values inside the interval are given. They ascend.
  static std::vector<double> DistributePointsWithFixed(double start, double end,
                                                       std::span<const Spacing> spacing,
                                                       std::span<const double> fixed, double scale = 1);
};

}  // namespace cadcam
