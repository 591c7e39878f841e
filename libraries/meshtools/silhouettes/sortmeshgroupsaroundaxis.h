// Blades in their order about the axis of an impeller.
#pragma once

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"

namespace meshtools {

// Sorts groups of meshes counter-clockwise, beginning behind the widest gap. A group stands where its point
// farthest from the axis is; one without points raises.
KR_EXPORT void SortMeshGroupsAroundAxis(const cadcam::krTCylCoordSpace<double>& space,
                                        std::vector<krMeshes>& groups);

}  // namespace meshtools
