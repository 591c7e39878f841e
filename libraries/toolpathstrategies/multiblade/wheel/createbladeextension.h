// Continues blades down to the hub where their fillets were taken away.
#pragma once

#include "meshtools/silhouettes/krimpellersilhouetteanalyzer.h"

namespace RotConfSpace {

struct krBladeExtension {
  meshtools::krMeshPointer mesh;  // without triangles if there is nothing to continue
  // From the blade to the hub, where the extension begins and where it ends. If it goes round the blade: at
  // its trailing and its leading edge.
  std::vector<cadcam::kr3dLine<double>> sideEdges;
};

// A strip of triangles below the lower border of the blade, in the direction that its surface has there. It
// reaches beyond the hub. For slices that need exact contact it ends on the hub, and blades that reach the
// hub get none. The hub's contour has the blades to its right.
krBladeExtension CreateBladeExtension(const meshtools::krMeshes& blade,
                                      const cadcam::krTCylCoordSpace<double>& space, const krContour& hub,
                                      const krContour& top, const krRailTolerances& tolerances,
                                      bool contactBasedSlicing);

}  // namespace RotConfSpace
