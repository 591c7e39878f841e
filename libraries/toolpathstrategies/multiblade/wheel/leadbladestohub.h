// Blades that come without their fillets end above the hub.
#pragma once

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

// Leads those blades on to below the hub, in the direction that their surfaces have at the foot, which end
// above it by more than the gap along most of their foot. All others stay the same meshes. Where another
// surface goes on below a border, a fillet among the blades or the hub's, nothing is missing. The hub's
// profile has the blades to its right.
meshtools::krMeshes LeadBladesToHub(const meshtools::krMeshes& blades, const meshtools::krMeshes& hub,
                                    const cadcam::krTCylCoordSpace<double>& space, const krContour& profile,
                                    double gap);

}  // namespace RotConfSpace
