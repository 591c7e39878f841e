// The outline of what meshes sweep when they turn about an axis.
#pragma once

#include "cadcam/geometry/kr2dpolyline.h"
#include "meshtools/krmeshes.h"

namespace RotConfSpace {

// A closed outline in radius and height, which runs clockwise. It's seen from several directions until no gap
// is wider than the tolerance; the best one counts. Without meshes it's empty. The axis is a unit vector.
KR_EXPORT cadcam::kr2dPolyLine<double> ComputeMeridianSilhouette(const cadcam::krTPoint3d<double>& origin,
                                                                 const cadcam::krTPoint3d<double>& axis,
                                                                 const meshtools::krMeshes& meshes,
                                                                 double tolerance);

// What is seen of it from the axis' end: open, in rising radius, and straight down where a wall stands.
KR_EXPORT cadcam::kr2dPolyLine<double> ComputeMeridianTop(const cadcam::krTPoint3d<double>& origin,
                                                          const cadcam::krTPoint3d<double>& axis,
                                                          const meshtools::krMeshes& meshes);

}  // namespace RotConfSpace
