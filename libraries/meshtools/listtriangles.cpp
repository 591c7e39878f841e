/*
 * Copies the corners of the triangles into one list, mesh after mesh, so a triangle's index is its
 * number within its mesh plus the triangle counts of the meshes before.
 */
#include "meshtools/listtriangles.h"

#include "platform/os/largepages.h"

namespace meshtools {

std::vector<cadcam::krTriangleCorners> ListTriangles(const krMeshes& meshes) {
  size_t count = 0;
  for (const auto& mesh : meshes) count += mesh->GetNumberOfTriangles();
  std::vector<cadcam::krTriangleCorners> triangles;
  os::ReserveLarge(triangles, count);
  for (const auto& mesh : meshes) {
    for (size_t i = 0; i < mesh->GetNumberOfTriangles(); ++i)
      triangles.push_back(
          {mesh->GetTrianglePoint(i, 0), mesh->GetTrianglePoint(i, 1), mesh->GetTrianglePoint(i, 2)});
  }
  return triangles;
}

}  // namespace meshtools
