// Makes solid bodies look outwards, whichever way their triangles were given.
#pragma once

#include "cadcam/mesh/krtmesh.h"

namespace meshtools {

// For mended meshes: see MendMesh in meshtools/orientmesh.h. What lies within a body turns with it, so that
// cavities stay cavities. Open parts keep their side, since pockets are given as faces that look inwards.
// Corner normals are lost if something is turned.
KR_EXPORT cadcam::krTMesh<double> TurnBodiesOutwards(cadcam::krTMesh<double> mesh);

}  // namespace meshtools
