// The triangle mesh: what parts, stocks, fixtures, tools and machines are made of.
#pragma once

#include "cadcam/geometry/kr3dobject.h"
#include "cadcam/mesh/krcontainermesh.h"
#include "cadcam/mesh/trianglechecks.h"

namespace cadcam {

template <class T>
class krTMesh : public krContainerMesh<T>, public kr3dObject<T> {
 public:
  using krContainerMesh<T>::krContainerMesh;
  explicit krTMesh(const krContainerMesh<T>& data) : krContainerMesh<T>(data) {}

  // A corner of a triangle. A triangle, corner or point that isn't there raises krIdxRangeException.
  krTPoint3d<T> GetTrianglePoint(size_t triangle, uint32_t corner) const {
    const auto& triangles = this->GetTriangles();
    if (triangle >= triangles.size()) throw misc::krIdxRangeException<size_t>(triangles.size() - 1, triangle);
    if (corner > 2) throw misc::krIdxRangeException<size_t>(2, corner);
    const auto& points = this->GetPoints();
    const uint32_t vertex = triangles[triangle].vertices[corner];
    RequirePoint(vertex, points.size());
    return points[vertex];
  }

  // The box of all triangles; points that none of them uses don't count. A corner that isn't there raises
  // krIdxRangeException.
  kr3dBoundingBox<T> GetBoundingBox() const override;
  kr3dBoundingBox<T> ComputeBoundingBox() const;
  // For readers that know the box already. It holds until the next change.
  void SetBoundingBox(const kr3dBoundingBox<T>& box) { this->box_.Set(box); }

  void AcceptVisitor(kr3dObjectVisitor<T>& visitor) override;
  void AcceptVisitor(kr3dObjectVisitor<T>& visitor) const override;
};

extern template class KR_EXPORT krTMesh<double>;
extern template class KR_EXPORT krTMesh<float>;

}  // namespace cadcam
