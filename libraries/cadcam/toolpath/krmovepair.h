// Moves between two others.
#pragma once

#include "cadcam/toolpath/krcncmove.h"

namespace cadcam {

// Both moves are of the same kind; 6-axis moves can't be interpolated. Others raise.
struct KR_EXPORT krMovePair {
  misc::krAutoPointer<krCNCMove> first, second;

  // The weighted sum as a new move.
  misc::krAutoPointer<krCNCMove> Interpolate(double weightFirst, double weightSecond) const;
  // The move at the part a / b of the way from the first to the second.
  misc::krAutoPointer<krCNCMove> InterpolateAtRatio(double a, double b) const {
    return Interpolate(1 - a / b, a / b);
  }
};

}  // namespace cadcam
