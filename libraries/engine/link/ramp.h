// A way into the material that falls steadily, where a tool can't go straight down.
#pragma once

#include <functional>
#include <vector>

#include "engine/cuts/tpcuts.h"

// The first stretch of a cut, in the job's coordinates; at most so long. Empty where the cut is too short for
// a ramp.
std::vector<CIntersectionPoint> GetRampStretch(
    const CContour& cut, double length,
    const std::function<misc::krAutoPointer<CContour>(const CContour&)>& convertToJob);

// Begins at the height above the stretch's start, runs to and fro over the stretch and ends on its start. It
// falls by at most the angle, in degrees. One without end raises.
CContour BuildRamp(const std::vector<CIntersectionPoint>& stretch, double angle, double height);
