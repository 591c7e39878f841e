#include "cadcam/mesh/krcontainermesh.h"

#include <algorithm>

namespace cadcam {

namespace {

// The name that hosts know the operation by.
template <class T>
constexpr const wchar_t* kSetTriangleAdditionalData =
    std::is_same_v<T, float>
        ? L"cadcam::krContainerMesh<float,struct cadcam::krTPoint3d<float>,struct cadcam::krTPoint3d<float> "
          L">::SetTriangleAdditionalData"
        : L"cadcam::krContainerMesh<double,struct cadcam::krTPoint3d<double>,struct "
          L"cadcam::krTPoint3d<double> >::SetTriangleAdditionalData";

}  // namespace

template <class T>
krContainerMesh<T>& krContainerMesh<T>::operator=(krContainerMesh other) noexcept {
  krMeasurable::operator=(other);
  box_ = other.box_;
  triangles_ = std::move(other.triangles_);
  points_ = std::move(other.points_);
  normals_ = std::move(other.normals_);
  precision_ = other.precision_;
  return *this;
}

template <class T>
void krContainerMesh<T>::SetData(const misc::krAutoPointer<Points>& points,
                                 const misc::krAutoPointer<Triangles>& triangles) {
  box_.Reset();
  points_ = krSharedVector<Point>(points);
  triangles_ = krSharedVector<Triangle>(triangles);
}

template <class T>
void krContainerMesh<T>::SetPoint(size_t index, const Point& point, bool updateNormals) {
  const size_t count = GetPoints().size();
  if (index >= count) throw misc::krIdxRangeException<size_t>(count - 1, index);
  ChangePoints([&](Points& points) { points[index] = point; });
  if (updateNormals) UpdateFaceNormalsAtPoint(index);
}

template <class T>
void krContainerMesh<T>::UpdateFaceNormalsAtPoint(size_t index) {
  const Points& points = GetPoints();
  ChangeTriangles([&](Triangles& triangles) {
    for (auto& [vertices, cornerNormals, normal] : triangles) {
      if (std::find(vertices, vertices + 3, index) == vertices + 3) continue;
      normal = GetFaceNormal(points[vertices[0]], points[vertices[1]], points[vertices[2]]);
    }
  });
}

template <class T>
void krContainerMesh<T>::Clear() {
  box_.Reset();
  points_.Clear();
  triangles_.Clear();
  normals_.Clear();
}

template <class T>
void krContainerMesh<T>::Scale(Units, const double& factor) {
  if (factor == 1) return;
  ChangePoints([scale = static_cast<T>(factor)](Points& points) {
    for (Point& point : points) point *= scale;
  });
}

template <class T>
void krContainerMesh<T>::SetTriangleAdditionalData(size_t, uint16_t) {
  throw misc::krException(0, misc::krstring(kSetTriangleAdditionalData<T>) + L": Not implemented");
}

template class krContainerMesh<double>;
template class krContainerMesh<float>;

}  // namespace cadcam
