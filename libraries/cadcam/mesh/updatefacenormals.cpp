/*
 * Recomputes the unit normal stored in each triangle of a mesh, in place, from the points at its
 * three corners.
 */
#include "cadcam/mesh/updatefacenormals.h"

namespace cadcam {

template <class T>
void UpdateFaceNormals(krTMesh<T>& mesh) {
  const auto& points = std::as_const(mesh).GetPoints();
  mesh.ChangeTriangles([&](auto& triangles) {
    for (krTTriangle<T>& triangle : triangles) {
      const auto& [a, b, c] = triangle.vertices;
      // Must come before the points are indexed below.
      RequireCorners(triangle.vertices, points.size());
      triangle.normal = GetFaceNormal(points[a], points[b], points[c]).Normalized();
    }
  });
}

template void UpdateFaceNormals(krTMesh<double>&);
template void UpdateFaceNormals(krTMesh<float>&);

}  // namespace cadcam
