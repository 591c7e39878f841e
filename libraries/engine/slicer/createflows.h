// Makes the flows of a configuration space: where tools pass between the blades.
#pragma once

#include "engine/slicer/krrotaryconfigurationspace.h"

namespace RotConfSpace {

// The fewest rising ways that cover every free area, from left to right: one for each channel between blades.
// Where a blade ends between two channels, they share the area behind it and are parted at its tip: at the
// same fraction of each ray, or else at the same u. With missing blades the widest channel can be left out:
// only the others are bounded by blades that stand there.
//
// Blades that stand side by side never end at quite the same place, and walls have small bays. So flows begin
// and end with areas longer than a tenth of the tool's radius, and bays have a flow of their own.
void CreateInterpolationFlows(krRotaryConfigurationSpace& space, bool splitsAtFraction, bool leavesOutWidest,
                              double toolRadius = 0);

// One flow for each stretch of wall. Following their links leads round each colliding area,
// counter-clockwise.
void CreateSliceFlows(krRotaryConfigurationSpace& space);

}  // namespace RotConfSpace
