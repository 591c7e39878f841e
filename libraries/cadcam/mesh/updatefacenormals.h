// Face normals of unit length.
#pragma once

#include "cadcam/mesh/krtmesh.h"

namespace cadcam {

// Computes the normals of all triangles from their corners. A triangle without an area raises 2189,
// one whose corner isn't there krIdxRangeException.
template <class T>
void UpdateFaceNormals(krTMesh<T>& mesh);

extern template KR_EXPORT void UpdateFaceNormals(krTMesh<double>&);
extern template KR_EXPORT void UpdateFaceNormals(krTMesh<float>&);

}  // namespace cadcam
