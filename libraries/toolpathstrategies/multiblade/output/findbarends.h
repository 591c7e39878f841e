// What roughing may have left of a bar beyond the blades' edges.
#pragma once

#include <optional>

#include "engine/job/kr5axgeoset.h"
#include "engine/link/krturnedblank.h"
#include "meshtools/krmeshes.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"

namespace RotConfSpace {

// What the meshes sweep when they turn.
krTurnedBlank MakeTurnedBlank(const cadcam::krTCylCoordSpace<double>& axis, const meshtools::krMeshes& meshes,
                              double tolerance);

// Both ends in one outline, from the tool's radius beyond the blades' tips on: roughing clears that much,
// also with thinner mills. Of wheels to which tools come along their axis it clears all in front, but for
// what a clamp holds there, and on the other side what is higher than the tips. Empty where nothing may
// stand.
std::optional<krTurnedBlank> FindBarEnds(const kr5axMeshes& stock, const meshtools::krMeshes& clamps,
                                         const krWheel& wheel, double toolRadius);

}  // namespace RotConfSpace
