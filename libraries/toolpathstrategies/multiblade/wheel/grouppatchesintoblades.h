// Sorts the surfaces of an impeller by blades.
#pragma once

#include <functional>

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/splitintosmoothregions.h"

namespace RotConfSpace {

// Surfaces belong to one blade, directly or through others, if at some place on the border of one the other
// is the nearest of all, and nearer than the radius. At their tips blades may be open. They stand in the
// order of their first surfaces. The fillets join nothing, but close what they border on.
std::vector<meshtools::krMeshes> GroupPatchesIntoBlades(
    const std::vector<meshtools::krSurfacePatch>& patches, const meshtools::krMeshes& fillets,
    const cadcam::krTCylCoordSpace<double>& space, double radius,
    const std::function<bool(const cadcam::krTPoint3d<double>&)>& isTip);

}  // namespace RotConfSpace
