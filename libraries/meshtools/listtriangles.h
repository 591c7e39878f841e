// The triangles of several meshes as one list, as search trees take them.
#pragma once

#include "cadcam/spatial/krtriangletree.h"
#include "meshtools/krmeshes.h"

namespace meshtools {

std::vector<cadcam::krTriangleCorners> ListTriangles(const krMeshes& meshes);

}  // namespace meshtools
