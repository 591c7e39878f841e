// Sorts the surfaces of an impeller by blades.
#pragma once

#include "meshtools/splitintosmoothregions.h"

namespace RotConfSpace {

// Surfaces belong to one blade if the border of one meets the other, or comes nearer to it than the radius
// where it meets none, directly or through others. Blades stand in the order of their first surfaces.
std::vector<meshtools::krMeshes> GroupPatchesIntoBlades(const std::vector<meshtools::krSurfacePatch>& patches,
                                                        double radius);

}  // namespace RotConfSpace
