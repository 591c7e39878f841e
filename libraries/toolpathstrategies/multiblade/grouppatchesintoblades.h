// Sorts the surfaces of an impeller by blades.
#pragma once

#include <functional>

#include "meshtools/splitintosmoothregions.h"

namespace RotConfSpace {

// Surfaces belong to one blade if the border of one meets the other, or comes nearer to it than the radius
// where it meets none, directly or through others. At their tips blades may be open. They stand in the order
// of their first surfaces.
std::vector<meshtools::krMeshes> GroupPatchesIntoBlades(
    const std::vector<meshtools::krSurfacePatch>& patches, double radius,
    const std::function<bool(const cadcam::krTPoint3d<double>&)>& isTip);

}  // namespace RotConfSpace
