#pragma once

#include "toolpathstrategies/multiblade/tilting/krtipway.h"

namespace RotConfSpace {

// How a tool is to turn along a cut. Told once, and never changed.
struct krEvenWish {
  bool staysNearGiven = false;       // to the directions that the positions had, not to their targets
  const krTipWay* tipWay = nullptr;  // along which the tool turns evenly; without one, along its ball's
};

}  // namespace RotConfSpace
