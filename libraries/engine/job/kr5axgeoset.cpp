/*
 * Looks for triangles in a mesh list, skipping empty pointers and empty meshes.
 */
#include "engine/job/kr5axgeoset.h"

#include <algorithm>

bool HasNonEmptyGeometry(const kr5axMeshes& meshes) {
  return meshes && std::any_of(meshes->begin(), meshes->end(),
                               [](const auto& mesh) { return mesh && !mesh->GetTriangles().empty(); });
}
