// How the parts of a tool are grown for collision checks, and which of them are checked.
#pragma once

#include <algorithm>
#include <cmath>

#include "collision/primitives/krtolerance.h"

namespace cc {

// The offset of a piece across the tool axis at its bottom and at its top, and the one along the axis.
struct krCollPartOffsets {
  double lower = 0, upper = 0, z = 0;

  bool IsZero() const { return std::max({std::abs(lower), std::abs(upper), std::abs(z)}) <= 1e-12; }
};

struct krCollToolPartsSettings {
  struct Group {
    krTolerance tolerance;
    krCollPartOffsets offsets = {};
    bool isActive = false;
  };

  Group holder, arbor, cutting, shoulder, extender;
  double extenderLength = 0;
  bool isTipActive = true;  // the lowest pieces of the cutting part
};

}  // namespace cc
