#include "collision/checking/colloptmesh.h"

#include <cmath>
#include <new>
#include <utility>

#include "collision/checking/krcollcontrolexception.h"
#include "platform/os/largepages.h"

namespace cc {

namespace {

bool IsDegenerate(const collTri& triangle) {
  for (const auto& edge : {triangle.p1 - triangle.p0, triangle.p2 - triangle.p1, triangle.p0 - triangle.p2}) {
    if (edge.SquaredLength() < 1e-12) return true;
  }
  const double area = cadcam::GetFaceNormal(triangle.p0, triangle.p1, triangle.p2).Length();
  return !(area > 1e-9 && std::isfinite(area));
}

std::vector<collTri> CollectTriangles(interact::krUpdateHandlerExecutant* progress,
                                      const std::vector<CollOptMesh::Mesh>& meshes) {
  if (meshes.empty()) throw krcollControlException(4000);
  size_t count = 0;
  for (const CollOptMesh::Mesh& mesh : meshes) count += mesh->GetTriangles().size();
  std::vector<collTri> triangles;
  os::ReserveLarge(triangles, count);
  for (size_t i = 0; i < meshes.size(); ++i) {
    if (progress) progress->SetFraction(0.5 * static_cast<double>(i) / static_cast<double>(meshes.size()));
    const auto& points = std::as_const(*meshes[i]).GetPoints();
    for (const auto& [vertices, normals, normal] : std::as_const(*meshes[i]).GetTriangles()) {
      const collTri triangle{points[vertices[0]], points[vertices[1]], points[vertices[2]]};
      if (!IsDegenerate(triangle)) triangles.push_back(triangle);
    }
  }
  if (progress) progress->SetFraction(0.5);
  return triangles;
}

}  // namespace

CollOptMesh::CollOptMesh(interact::krUpdateHandlerExecutant* progress, const std::vector<Mesh>& meshes) try
    : tree_(CollectTriangles(progress, meshes)), slabs_(tree_.MakeSlabs()) {
  for (const Mesh& mesh : meshes) box_.Extend(mesh->GetBoundingBox());
  if (progress) progress->SetFraction(1);
} catch (const std::bad_alloc&) {
  throw krcollControlException(4004);
}

const krConnectedParts& CollOptMesh::GetConnectedParts() const {
  std::call_once(connected_->once, [&] { connected_->parts = krConnectedParts(GetTriangles()); });
  return connected_->parts;
}

}  // namespace cc
