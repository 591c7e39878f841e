// Meshes in another precision.
#pragma once

#include "cadcam/mesh/krtmesh.h"

namespace cadcam::krMeshConverter {

// Replace the target's contents and units by the source's; its precision stays. Components of face normals
// that are too small for a normal number become 0, and coordinates beyond the range of float infinite.
KR_EXPORT void DoubleToFloat(const krTMesh<double>& source, krTMesh<float>& target);
KR_EXPORT void DoubleToDouble(const krTMesh<double>& source, krTMesh<double>& target);

}  // namespace cadcam::krMeshConverter
