#include "meshtools/pickpoints.h"

namespace meshtools {

std::vector<cadcam::krTPoint3d<double>> PickPoints(const krMeshes& meshes) {
  size_t count = 0;
  for (const krMeshPointer& mesh : meshes) count += std::as_const(*mesh).GetPoints().size();
  size_t step = 1 + count / 5000;
  // Where triangles share no corners, each third or sixth point may stand at a blade's foot.
  while (step % 2 == 0 || step % 3 == 0) ++step;
  std::vector<cadcam::krTPoint3d<double>> picked;
  size_t next = 0;  // runs on from mesh to mesh, lest many small ones outweigh a large one
  for (const krMeshPointer& mesh : meshes) {
    const auto& points = std::as_const(*mesh).GetPoints();
    for (; next < points.size(); next += step) picked.push_back(points[next]);
    next -= points.size();
  }
  return picked;
}

}  // namespace meshtools
