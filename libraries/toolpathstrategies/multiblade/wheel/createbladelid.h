// Closes blades that come without the faces at their tips or ends.
#pragma once

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"
#include "meshtools/splitintosmoothregions.h"

namespace RotConfSpace {

// A side of the blade's silhouette, and the one opposite to it.
struct krSilhouetteSide {
  const krContour& contour;
  const krContour& opposite;
};

// The faces between the flanks of a blade along the sides of its silhouette. Hosts often leave out those at
// the tip and at a blunt end, since they are turned with the wheel and not milled: without them a ball sinks
// into the blade, and a small tool runs through it. Nothing where the blade is closed, or has one flank only.
// The tolerance is how far the lids may be from the turned faces.
meshtools::krMeshes CreateBladeLids(const std::vector<meshtools::krSurfacePatch>& blade,
                                    const cadcam::krTCylCoordSpace<double>& space,
                                    const std::vector<krSilhouetteSide>& sides, double tolerance);

}  // namespace RotConfSpace
