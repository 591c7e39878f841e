#include "meshtools/listtriangles.h"

namespace meshtools {

std::vector<cadcam::krTriangleCorners> ListTriangles(const krMeshes& meshes) {
  std::vector<cadcam::krTriangleCorners> triangles;
  for (const auto& mesh : meshes) {
    for (size_t i = 0; i < mesh->GetNumberOfTriangles(); ++i)
      triangles.push_back(
          {mesh->GetTrianglePoint(i, 0), mesh->GetTrianglePoint(i, 1), mesh->GetTrianglePoint(i, 2)});
  }
  return triangles;
}

}  // namespace meshtools
