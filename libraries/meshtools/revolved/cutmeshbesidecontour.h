// Meshes cut by the surface that a profile sweeps about an axis.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

// The part of the mesh to the right of the contour, which goes on straight beyond its ends. Points within the
// tolerance of it are taken to lie on it: so no slivers are left.
KR_EXPORT misc::krAutoPointer<cadcam::krTMesh<double>> CutMeshBesideContour(
    const cadcam::krTMesh<double>& mesh, const cadcam::krTCylCoordSpace<double>& space,
    const krContour& contour, double tolerance);

}  // namespace RotConfSpace
