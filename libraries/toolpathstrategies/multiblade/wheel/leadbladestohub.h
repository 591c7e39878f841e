// Blades that come without their fillets end above the hub.
#pragma once

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

struct krLedBlades {
  meshtools::krMeshes blades;  // as many as were given, and behind them what leads on blades in several faces
  double missing = 0;  // how far they ended above the hub, on the average of their feet; 0 if none was led on
};

// Leads those blades on to below the hub, as their surfaces run at the foot, which end above it by more than
// the gap along most of their foot. Faces that meet in points are one blade. All others stay the same meshes.
// Nothing is missing where another surface goes on below a border, a fillet among the blades or the hub's, or
// where a blade comes down to the hub nearby. The hub's profile has the blades to its right.
krLedBlades LeadBladesToHub(const meshtools::krMeshes& blades, const meshtools::krMeshes& hub,
                            const cadcam::krTCylCoordSpace<double>& space, const krContour& profile,
                            double gap);

}  // namespace RotConfSpace
