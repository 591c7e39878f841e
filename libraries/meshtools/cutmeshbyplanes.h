// Sections of a mesh by parallel planes while their lines are put together.
#pragma once

#include <functional>

#include "cadcam/mesh/krtmesh.h"
#include "meshtools/krlinkedpoints.h"

namespace meshtools {

// Gives for one plane after the other the points in which the mesh's edges go through it, linked along the
// triangles. See krMeshGapByPlaneSliceFixer for planes and directions.
void CutMeshByPlanes(const cadcam::krTMesh<double>& mesh, const cadcam::krTPoint3d<double>& normal,
                     const cadcam::krTPoint3d<double>& point, double distance, uint32_t count,
                     const std::function<void(uint32_t, std::vector<krLinkedPoint>&)>& take);

}  // namespace meshtools
