/*
 * Computes a mesh's bounding box from the corners of its triangles and passes visitors on.
 * GetBoundingBox goes through box_, which is handed ComputeBoundingBox to call when needed.
 */
#include "cadcam/mesh/krtmesh.h"

#include "cadcam/geometry/kr3dobjectvisitor.h"

namespace cadcam {

template <class T>
kr3dBoundingBox<T> krTMesh<T>::GetBoundingBox() const {
  return this->box_.Get([this] { return ComputeBoundingBox(); });
}

template <class T>
kr3dBoundingBox<T> krTMesh<T>::ComputeBoundingBox() const {
  const auto& points = this->GetPoints();
  kr3dBoundingBox<T> box;
  for (const krTTriangle<T>& triangle : this->GetTriangles()) {
    // Comes before the points are read, as a vertex index may lie beyond them. Without triangles
    // the box stays as constructed.
    RequireCorners(triangle.vertices, points.size());
    for (const uint32_t vertex : triangle.vertices) box.Extend(points[vertex]);
  }
  return box;
}

template <class T>
void krTMesh<T>::AcceptVisitor(kr3dObjectVisitor<T>& visitor) {
  visitor.Visit(*this);
}

template <class T>
void krTMesh<T>::AcceptVisitor(kr3dObjectVisitor<T>& visitor) const {
  visitor.Visit(*this);
}

template class krTMesh<double>;
template class krTMesh<float>;

}  // namespace cadcam
