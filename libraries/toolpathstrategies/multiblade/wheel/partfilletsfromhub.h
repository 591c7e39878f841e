// Tells fillets from the floor where hosts hand in both as the hub's surfaces.
#pragma once

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"

namespace RotConfSpace {

struct krHubParts {
  meshtools::krMeshes hub, fillets;
};

// Fillets are what rises from the floor and ends at the blades. They may be surfaces of their own or one with
// the floor, and the blades may have them, too. Without any, the hub stays as it is.
krHubParts PartFilletsFromHub(const meshtools::krMeshes& hub, const meshtools::krMeshes& blades,
                              const cadcam::krTCylCoordSpace<double>& space);

}  // namespace RotConfSpace
