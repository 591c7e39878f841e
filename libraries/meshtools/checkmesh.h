// Looks for mistakes in the links of half-edge meshes, for those who change them.
#pragma once

#include "cadcam/mesh/kropenmesh.h"

namespace meshtools {

// Raises for the first one found.
KR_EXPORT void CheckMesh(const cadcam::krOpenMesh& mesh);

}  // namespace meshtools
