/*
 * Lists the meshes that have points, the target first, and joins them in one go after every one of
 * them has passed the check, empty ones included.
 */
#include "cadcam/mesh/krmeshutils.h"

namespace cadcam::krMeshUtils {

void MergeMeshes(krTMesh<double>& target, std::span<const misc::krAutoPointer<krTMesh<double>>> meshes) {
  if (meshes.empty()) return;
  std::vector<const krContainerMesh<double>*> sources;
  if (!std::as_const(target).GetPoints().empty()) sources.push_back(&target);
  for (const auto& mesh : meshes) {
    target.CheckCanJoin(*mesh);
    if (!std::as_const(*mesh).GetPoints().empty()) sources.push_back(mesh.Get());
  }
  target.JoinSorted(sources, false);
}

}  // namespace cadcam::krMeshUtils
