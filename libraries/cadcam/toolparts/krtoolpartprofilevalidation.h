// Checks the half-profile of a revolved tool part.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/toolparts/krtoolpartdefinition.h"

namespace cadcam {

// The krcadcamException code that each fault raises; 0 forgives it.
struct krToolPartProfileRules {
  int negativeRadius = 2161;
  int crossing = 2243;        // on top of the cause
  int startAboveZero = 2160;  // the lowest point of the whole profile counts
  int clockwise = 2146;
};

inline constexpr krToolPartProfileRules kArborProfileRules{2208, 2317, 0, 0};
inline constexpr krToolPartProfileRules kHolderProfileRules{2209, 2318, 0, 0};
inline constexpr krToolPartProfileRules kCuttingPartProfileRules{2206, 2244, 0, 0};
inline constexpr krToolPartProfileRules kNonCuttingPartProfileRules{0, 2245, 0, 0};

// Profiles of at most one point pass.
KR_EXPORT void ValidateToolPartProfile(const kr2dContour<double>& profile,
                                       const krToolPartProfileRules& rules = {});

// Checks the profile of a part that is a solid of revolution; other solids pass.
void ValidateRevolvedPart(const krToolPartDefinition& part, const krToolPartProfileRules& rules);

}  // namespace cadcam
