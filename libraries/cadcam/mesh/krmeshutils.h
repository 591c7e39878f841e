// Operations on several meshes.
#pragma once

#include <span>

#include "cadcam/mesh/krtmesh.h"

namespace cadcam::krMeshUtils {

// Joins meshes whose points are sorted into the target, all at once, and makes points one that several of
// them have. The triangles stand in the order in which the meshes run out of points: where their order
// matters, use krTMesh::Merge. Other units than the target's raise 3512, another precision 3515; it is
// unchanged then.
KR_EXPORT void MergeMeshes(krTMesh<double>& target,
                           std::span<const misc::krAutoPointer<krTMesh<double>>> meshes);

}  // namespace cadcam::krMeshUtils
