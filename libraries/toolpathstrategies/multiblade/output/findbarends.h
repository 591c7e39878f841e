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

// Both ends in one outline, from the tool's radius beyond the blades on: roughing clears that much, also with
// thinner mills. Empty without a bar, and where roughing clears it as far as later tools go.
std::optional<krTurnedBlank> FindBarEnds(const kr5axMeshes& stock,
                                         const cadcam::krTCylCoordSpace<double>& axis,
                                         const krRotaryConfigurationSpaceGeo& wheel, double toolRadius);

}  // namespace RotConfSpace
