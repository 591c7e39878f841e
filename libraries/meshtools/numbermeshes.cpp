/*
 * Numbers meshes from 0 in list order; the map's plain pointers don't own them.
 */
#include "meshtools/numbermeshes.h"

std::map<int, const cadcam::krTMesh<double>*> meshtools::NumberMeshes(const krMeshes& meshes) {
  std::map<int, const cadcam::krTMesh<double>*> numbered;
  for (const auto& mesh : meshes) numbered.emplace(static_cast<int>(numbered.size()), mesh.Get());
  return numbered;
}
