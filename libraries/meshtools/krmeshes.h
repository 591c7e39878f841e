// Surfaces of a part as a list of meshes, which the lists of several owners share.
#pragma once

#include <vector>

#include "cadcam/mesh/krtmesh.h"
#include "misc/krautopointer.h"

namespace meshtools {

using krMeshPointer = misc::krAutoPointer<cadcam::krTMesh<double>>;
using krMeshes = std::vector<krMeshPointer>;

}  // namespace meshtools
