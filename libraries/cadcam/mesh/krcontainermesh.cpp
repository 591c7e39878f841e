/*
 * Builds, joins and changes triangle meshes whose points, corner normals and triangles are
 * separate arrays tied together by index. Whatever renumbers points or normals must therefore
 * rewrite the triangles too: Assign and JoinSorted send corners through the tables that welding
 * and merging return, while Append adds an offset. Changes made in place drop the cached bounding
 * box first. Merge and Append run CheckCanJoin before they write, so a refused join leaves the
 * mesh as it was.
 */
#include "cadcam/mesh/krcontainermesh.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "cadcam/mesh/findequalpoints.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/mesh/trianglechecks.h"
#include "cadcam/mesh/weldpoints.h"
#include "platform/os/largepages.h"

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

// At least a fifth of the capacity more, so that many small additions stay cheap and large arrays don't
// double.
template <class Element>
void ReserveWithGrowth(std::vector<Element>& elements, size_t count) {
  // With a capacity of 1000, a request for 1001 elements reserves 1200, while one for 5000
  // reserves just 5000.
  const size_t capacity = elements.capacity();
  if (count > capacity) os::ReserveExactlyLarge(elements, std::max(count, capacity + capacity / 5));
}

// A corner without a normal has to stay so: adding an offset of 10 to kNoNormal would wrap around
// to 9, which looks like a real index.
template <class T>
void ShiftCornerNormals(krTTriangle<T>& triangle, size_t offset) {
  for (int corner = 0; corner < 3; ++corner) {
    if (triangle.HasNormal(corner)) triangle.cornerNormals[corner] += static_cast<uint32_t>(offset);
  }
}

// The points must already hold their final coordinates. Corners are checked against the size of
// the array first, because indexing a vector checks nothing.
template <class T>
void UpdateFaceNormal(krTTriangle<T>& triangle, const std::vector<krTPoint3d<T>>& points) {
  const auto& [a, b, c] = triangle.vertices;
  RequireCorners(triangle.vertices, points.size());
  triangle.normal = GetFaceNormal(points[a], points[b], points[c]);
}

}  // namespace

// The parameter is already a separate mesh, so a copy that fails does so before this one is
// touched, and assigning a mesh to itself works. The arrays are then only moved.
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
  // Has to follow the move, because the normals are computed from the stored coordinates.
  if (updateNormals) UpdateFaceNormalsAtPoint(index);
}

template <class T>
void krContainerMesh<T>::UpdateFaceNormalsAtPoint(size_t index) {
  const Points& points = GetPoints();
  ChangeTriangles([&](Triangles& triangles) {
    for (Triangle& triangle : triangles) {
      const auto& [a, b, c] = triangle.vertices;
      if (a == index || b == index || c == index) UpdateFaceNormal(triangle, points);
    }
  });
}

template <class T>
void krContainerMesh<T>::Clear() {
  box_.Reset();
  points_.StartAnew();
  triangles_.StartAnew();
  normals_.StartAnew();
}

template <class T>
void krContainerMesh<T>::Scale(Units, const double& factor) {
  if (factor == 1) return;
  ChangePoints([scale = static_cast<T>(factor)](Points& points) {
    for (Point& point : points) point *= scale;
  });
}

template <class T>
void krContainerMesh<T>::Assign(const krTriangleCollector<T>& collector) {
  if (collector.GetTriangles()->empty()) return Clear();
  // Maps each collected point to its welded one: if points 0 and 3 fall together as point 1,
  // indices[0] and indices[3] are both 1.
  auto [points, indices] = WeldPoints(*collector.GetPoints(), collector.GetPrecision(), kDefaultPrecision<T>);
  Triangles triangles = os::CopyLarge(*collector.GetTriangles());
  for (Triangle& triangle : triangles) {
    for (uint32_t& vertex : triangle.vertices) vertex = indices[vertex];
  }
  *this = krContainerMesh(std::move(points), std::move(triangles), GetUnits(), collector.GetPrecision());
}

template <class T>
void krContainerMesh<T>::CheckCanJoin(const krContainerMesh& other) const {
  if (GetUnits() != other.GetUnits()) {
    throw misc::krException(3512, L"Could not merge two meshes with different units type");
  }
  // For double, precisions of 1e-12 and 1.5e-12 pass, as they differ by 5e-13, while 1e-12 and
  // 1e-6 raise.
  if (std::abs(precision_ - other.precision_) > kDefaultPrecision<T>) {
    throw misc::krException(3515, L"Could not merge two meshes with different point coordinates precision");
  }
}

template <class T>
void krContainerMesh<T>::Merge(const krContainerMesh& other) {
  CheckCanJoin(other);
  // An empty mesh becomes a plain copy, with the other one's precision and stored face normals;
  // nothing is welded.
  if (GetPoints().empty()) {
    *this = other;
  } else {
    JoinSorted({this, &other}, true);
  }
}

// The meshes are only read until SetArrays puts the finished arrays in place, which is why this
// mesh may be in the list. Position i means the same mesh in meshes, lists and merged.indices.
template <class T>
void krContainerMesh<T>::JoinSorted(const std::vector<const krContainerMesh*>& meshes, bool inOrderOfMeshes) {
  std::vector<const Points*> lists;
  std::vector<size_t> order;
  size_t triangleCount = 0, normalCount = 0;
  for (const krContainerMesh* mesh : meshes) {
    order.push_back(lists.size());
    lists.push_back(&mesh->GetPoints());
    triangleCount += mesh->GetNumberOfTriangles();
    normalCount += mesh->GetNumberOfNormals();
  }
  krMergedPoints<T> merged = MergePoints(lists, precision_);
  // Until here the order is 0, 1, 2 and so on. Another order moves triangles and corner normals,
  // not the merged points.
  if (!inOrderOfMeshes) order.swap(merged.finished);
  merged.points.shrink_to_fit();

  Triangles triangles;
  Points normals;
  os::ReserveLarge(triangles, triangleCount);
  os::ReserveLarge(normals, normalCount);
  for (const size_t i : order) {
    for (Triangle triangle : meshes[i]->GetTriangles()) {
      RequireCorners(triangle.vertices, merged.indices[i].size());
      for (uint32_t& vertex : triangle.vertices) vertex = merged.indices[i][vertex];
      // Must come before this mesh's own normals are inserted: with 10 normals from earlier
      // meshes, corner normal 3 becomes 13.
      ShiftCornerNormals(triangle, normals.size());
      triangles.push_back(triangle);
    }
    normals.insert(normals.end(), meshes[i]->GetNormalsBegin(), meshes[i]->GetNormalsEnd());
  }
  SetArrays(std::move(merged.points), std::move(triangles), std::move(normals));
}

template <class T>
void krContainerMesh<T>::Append(const krContainerMesh& other) {
  CheckCanJoin(other);
  // Counted up front, because a mesh appended to itself grows during the loops below.
  const size_t pointCount = other.GetPoints().size(), normalCount = other.GetNumberOfNormals();
  const size_t triangleCount = other.GetNumberOfTriangles();
  if (pointCount == 0) return;
  if (GetPoints().size() + pointCount > kMaxPoints) throw std::length_error("too many points");
  // Comes before the first write, so that a bad corner is found while this mesh is still as it
  // was.
  for (const Triangle& triangle : other.GetTriangles()) RequireCorners(triangle.vertices, pointCount);
  if (GetPoints().empty()) {
    *this = other;
    ChangeTriangles([this](Triangles& triangles) {
      for (Triangle& triangle : triangles) UpdateFaceNormal(triangle, GetPoints());
    });
    return;
  }
  box_.Reset();
  Points &points = points_.Change(), &normals = normals_.Change();
  Triangles& triangles = triangles_.Change();
  const size_t firstPoint = points.size(), firstNormal = normals.size();
  ReserveWithGrowth(points, firstPoint + pointCount);
  ReserveWithGrowth(normals, firstNormal + normalCount);
  ReserveWithGrowth(triangles, triangles.size() + triangleCount);
  // By index, and after all room is there: the other mesh may be this one or share its arrays.
  for (size_t i = 0; i < pointCount; ++i) points.push_back(other.GetPoints()[i]);
  for (size_t i = 0; i < normalCount; ++i) normals.push_back(other.GetNormals()[i]);
  for (size_t i = 0; i < triangleCount; ++i) {
    Triangle triangle = other.GetTriangles()[i];
    // With 8 points here before, corner 2 of the other mesh becomes 10. The face normal is
    // computed after this shift, since points now holds both meshes.
    for (uint32_t& vertex : triangle.vertices) vertex += static_cast<uint32_t>(firstPoint);
    ShiftCornerNormals(triangle, firstNormal);
    UpdateFaceNormal(triangle, points);
    triangles.push_back(triangle);
  }
}

template <class T>
void krContainerMesh<T>::SetTriangleAdditionalData(size_t, uint16_t) {
  // A derived class that keeps the attribute has to override this together with
  // HasTriangleAdditionalData.
  throw misc::krException(0, misc::krstring(kSetTriangleAdditionalData<T>) + L": Not implemented");
}

template class krContainerMesh<double>;
template class krContainerMesh<float>;

}  // namespace cadcam
