// Gathers triangles one at a time and drops those without an area. krTMesh::Assign makes the mesh.
#pragma once

#include "cadcam/mesh/krcontainermesh.h"

namespace cadcam {

template <class T>
class krTriangleCollector {
 public:
  using Point = krTPoint3d<T>;
  using Points = std::vector<Point>;
  using Triangles = std::vector<krTTriangle<T>>;

  // Corners count as one where no coordinate differs by more than the precision.
  explicit krTriangleCollector(T precision)
      : triangles_(misc::MakeAutoPointer<Triangles>()),
        points_(misc::MakeAutoPointer<Points>()),
        precision_(precision) {}

  void Reserve(size_t triangles);
  // Adds the triangle unless two corners count as one or its area vanishes. The normal is stored as given;
  // without one it is (p3 - p2) x (p1 - p2). Coordinates that aren't finite raise 3514.
  void AddTriangle(const Point& p1, const Point& p2, const Point& p3, const Point& normal);
  void AddTriangle(const Point& p1, const Point& p2, const Point& p3) {
    AddTriangle(p1, p2, p3, GetFaceNormal(p1, p2, p3));
  }
  bool IsValidTriangle(const Point& p1, const Point& p2, const Point& p3) const;

  // Triangle k has the points 3k, 3k + 1 and 3k + 2. Copies of the collector and meshes built from these
  // arrays share them.
  const misc::krAutoPointer<Triangles>& GetTriangles() const { return triangles_; }
  const misc::krAutoPointer<Points>& GetPoints() const { return points_; }
  T GetPrecision() const { return precision_; }

 private:
  misc::krAutoPointer<Triangles> triangles_;
  misc::krAutoPointer<Points> points_;
  T precision_;
};

extern template class KR_EXPORT krTriangleCollector<double>;
extern template class KR_EXPORT krTriangleCollector<float>;

}  // namespace cadcam
