// Tells the surface next to the blades from what else belongs to the body of a hub or shroud.
#pragma once

#include "meshtools/krmeshes.h"

namespace RotConfSpace {

// The smooth surfaces of the body that lie next to the blades: without its back, its bore or a shaft, as far
// as sharp edges part them from the floor.
meshtools::krMeshes FindFloorSurfaces(const meshtools::krMeshes& body, const meshtools::krMeshes& blades);

}  // namespace RotConfSpace
