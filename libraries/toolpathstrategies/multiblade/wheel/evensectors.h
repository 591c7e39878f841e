// Equal blades of CAD solids are meshed one by one, each a little differently. What is found out about one of
// them holds for the others only if they have the same mesh.
#pragma once

#include <vector>

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"

namespace RotConfSpace {

// Where the surfaces together look the same in all sectors of the wheel, well within the tolerance, those of
// one sector replace the others. Otherwise they stay as they are: where a blade differs, and where surfaces
// hang together all round the wheel.
void EvenOutSectors(const std::vector<meshtools::krMeshes*>& surfaces,
                    const cadcam::krTCylCoordSpace<double>& space, double tolerance);

}  // namespace RotConfSpace
