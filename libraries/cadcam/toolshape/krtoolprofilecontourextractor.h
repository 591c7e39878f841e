// The outline of a tool as one contour.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/toolparts/krtool.h"

namespace cadcam::krToolProfileContourExtractor {

// The half-profile of the chosen parts: x is the radius, y the height above the tip. See
// krrevolvedprofilenormalization.h for its form. An empty pointer for generic tools, saws, generic extruded
// tools and infinite wires; other tools that aren't bodies of revolution raise.
KR_EXPORT misc::krAutoPointer<kr2dContour<double>> GetContour(const krTool& tool, int parts = AllParts);

}  // namespace cadcam::krToolProfileContourExtractor
