// Tells whether a result that was computed for one mesh holds for another.
#pragma once

#include "cadcam/mesh/krtmesh.h"

namespace cadcam {

// Whether each triangle of both meshes has a counterpart in the other: centroids and corners, in any order,
// lie within the tolerance. Triangles may stand in any order too. With compareNormals set, counterparts must
// also face the same side.
KR_EXPORT bool AreMeshesEqual(const krTMesh<double>& a, const krTMesh<double>& b, double tolerance,
                              bool compareNormals = false);

}  // namespace cadcam
