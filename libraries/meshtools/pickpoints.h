// Some thousand points from all over the meshes: enough to tell where these lie.
#pragma once

#include "meshtools/krmeshes.h"

namespace meshtools {

std::vector<cadcam::krTPoint3d<double>> PickPoints(const krMeshes& meshes);

}  // namespace meshtools
