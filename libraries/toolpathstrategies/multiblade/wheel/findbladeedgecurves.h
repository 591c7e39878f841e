// The edges of blades in space, found through what they look like from the axis.
#pragma once

#include <vector>

#include "cadcam/geometry/kr3dpolyline.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"
#include "meshtools/silhouettes/partitionbladesilhouette.h"

namespace RotConfSpace {

// The borders between the smooth surfaces of the blades that run along the silhouette's trailing or leading
// edge: within the radius of it, and less than 30 degrees off its direction on average.
std::vector<cadcam::kr3dPolyLine<double>> FindBladeEdgeCurves(const meshtools::krMeshes& blades,
                                                              const cadcam::krTCylCoordSpace<double>& space,
                                                              const krBladeSilhouette& silhouette,
                                                              double edgeRadius);

}  // namespace RotConfSpace
