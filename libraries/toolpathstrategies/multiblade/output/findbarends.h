// What roughing may have left of a bar beyond the blades' edges.
#pragma once

#include <optional>

#include "engine/job/kr5axgeoset.h"
#include "engine/link/krturnedblank.h"
#include "meshtools/krmeshes.h"
#include "toolpathstrategies/multiblade/cuts/krrotaryconfigurationspacegeo.h"

namespace RotConfSpace {

// What the meshes sweep when they turn.
krTurnedBlank MakeTurnedBlank(const cadcam::krTCylCoordSpace<double>& axis, const meshtools::krMeshes& meshes,
                              double tolerance);

// Both ends in one outline, from the tool's radius beyond the blades' tips on: roughing clears that much,
// also with thinner mills. In front of wheels to which tools come along their axis it clears all, but for
// what a clamp holds there. Empty where nothing may stand.
std::optional<krTurnedBlank> FindBarEnds(const kr5axMeshes& stock, const meshtools::krMeshes& clamps,
                                         const cadcam::krTCylCoordSpace<double>& axis,
                                         const krRotaryConfigurationSpaceGeo& wheel, double toolRadius);

}  // namespace RotConfSpace
