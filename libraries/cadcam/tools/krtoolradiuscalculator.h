// The radius of a tool's cutting corner.
#pragma once

#include "cadcam/toolparts/krtool.h"

namespace cadcam::krToolRadiusCalculator {

// 0 for tools with a sharp corner; kinds that have none raise 2020. On a turning tool that is given by its
// outline, the corner is the arc about the origin, which must lie inside the insert.
KR_EXPORT double GetCornerRadius(const krTool& tool);

}  // namespace cadcam::krToolRadiusCalculator
