// Rims, steps, sealing lips and marks that stand out of a hub by less than a collar does.
#pragma once

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

// What the hub's surfaces have between both heights above its profile, which leaves that out. One mesh, or
// none.
meshtools::krMeshes FindRims(const meshtools::krMeshes& hub, const cadcam::krTCylCoordSpace<double>& space,
                             const krContour& contour, double lowest, double highest);

}  // namespace RotConfSpace
