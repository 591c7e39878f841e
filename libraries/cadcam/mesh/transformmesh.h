// Moves a whole mesh: its points, corner normals and face normals.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "mathdef/krmatrix.h"

namespace cadcam {

// Normals stay perpendicular to their faces and are not brought to unit length again. After a reflection they
// point to the side from which the corners run clockwise. A singular matrix raises and changes nothing.
template <class T>
void TransformMesh(krTMesh<T>& mesh, const krMatrix<T, 4, 4>& matrix);
KR_EXPORT void TransformMesh(krTMesh<double>& mesh, const krMatrix<double, 3, 3>& matrix,
                             const krTPoint3d<double>& translation);

}  // namespace cadcam
