// Meshes by their places in the list, as distTool::krDistToolMeshPoint takes them.
#pragma once

#include <map>

#include "meshtools/krmeshes.h"

namespace meshtools {

std::map<int, const cadcam::krTMesh<double>*> NumberMeshes(const krMeshes& meshes);

}  // namespace meshtools
