// Tells the floor between the blades from what else belongs to the body of a hub.
#pragma once

#include "meshtools/krmeshes.h"

namespace RotConfSpace {

// The smooth surfaces of the hub that lie next to the blades: without its back, its bore or a shaft, as far
// as sharp edges part them from the floor.
meshtools::krMeshes FindFloorSurfaces(const meshtools::krMeshes& hub, const meshtools::krMeshes& blades);

}  // namespace RotConfSpace
