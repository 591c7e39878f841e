// Tells the surface next to the blades from what else belongs to the body of a hub or shroud.
#pragma once

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"

namespace RotConfSpace {

// Of the body's smooth surfaces those that lie next to the blades: without its back, its bore or a shaft, as
// far as sharp edges part them from the floor. The one that matters most comes first. Near holes for blades
// other surfaces may seem to be next to these, unless the axis is known. Where the floor has feet of fillets,
// it is only found with the axis.
meshtools::krMeshes FindFloorSurfaces(const meshtools::krMeshes& surfaces, const meshtools::krMeshes& blades,
                                      const cadcam::krTCylCoordSpace<double>* axis = nullptr,
                                      bool hasFeet = false);

}  // namespace RotConfSpace
