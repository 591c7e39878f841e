// Finds where cuts were planned, and none comes near.
#pragma once

#include <optional>

#include "toolpathstrategies/multiblade/cuts/krblade.h"

namespace RotConfSpace {

struct krLostWays {
  double length = 0;                              // all together
  std::optional<krToolPosition::Point> middle{};  // of the longest one
};

// What of the planned ways lies so far from all that were made, or farther.
krLostWays FindLostWays(const krBallWays& planned, const krBallWays& made, double reach);

}  // namespace RotConfSpace
