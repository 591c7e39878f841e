// The exact shape of what bodies sweep when they turn about an axis.
#pragma once

#include "cadcam/geometry/kr2dpolyline.h"
#include "meshtools/krmeshes.h"

namespace meshtools {

// Profiles with the position along the axis in x, measured from the axis point, and the radius in y. Those
// that reach the axis begin and end there; the others are closed. Hollows that nothing can reach are filled.
KR_EXPORT std::vector<cadcam::kr2dPolyLine<double>> ComputeMeridianProfiles(
    const krMeshes& meshes, const cadcam::krTPoint3d<double>& axisDirection,
    const cadcam::krTPoint3d<double>& axisPoint, double tolerance);

}  // namespace meshtools
