// The data of a triangle mesh: points, corner normals, and triangles that refer to both by index.
//
// A copy costs nothing until one side changes. That ends for an array once something writable has been handed
// out: later copies of it are real ones. Functions that change a mesh therefore use the Change functions.
// A mesh is changed by one thread at a time; reading and copying it through const is safe from many.
#pragma once

#include <cstdint>
#include <type_traits>
#include <utility>
#include <vector>

#include "cadcam/mesh/krcachedbox.h"
#include "cadcam/mesh/krsharedvector.h"
#include "mathdef/krunits.h"

namespace cadcam {

template <class T>
class krTriangleCollector;

// The normal index of a corner without a normal.
inline constexpr uint32_t kNoNormal = 0xFFFFFFFF;

template <class T>
struct krTTriangle {
  uint32_t vertices[3] = {0, 0, 0};
  uint32_t cornerNormals[3] = {kNoNormal, kNoNormal, kNoNormal};
  // Points to the side from which the corners run counter-clockwise. Its length is twice the triangle's area
  // where the mesh computed it; builders and readers may store another one.
  krTPoint3d<T> normal;

  constexpr krTTriangle() = default;
  constexpr krTTriangle(uint32_t a, uint32_t b, uint32_t c, const krTPoint3d<T>& faceNormal = {})
      : vertices{a, b, c}, normal(faceNormal) {}

  // Every index that is negative as a signed number means none.
  bool HasNormal(int corner) const { return static_cast<int32_t>(cornerNormals[corner]) >= 0; }
  friend bool operator==(const krTTriangle&, const krTTriangle&) = default;
};

// How far two coordinates of equal points may differ, unless a mesh says otherwise.
template <class T>
inline constexpr T kDefaultPrecision = std::is_same_v<T, float> ? T(1e-6) : T(1e-12);

// (b - a) x (c - a), for a triangle with the corners a, b and c.
template <class T>
constexpr krTPoint3d<T> GetFaceNormal(const krTPoint3d<T>& a, const krTPoint3d<T>& b,
                                      const krTPoint3d<T>& c) {
  return (c - b).Cross(a - b);
}

template <class T>
class krContainerMesh : public measures::krMeasurable {
 public:
  using Units = measures::krUnitsFactory::Units;
  using Point = krTPoint3d<T>;
  using Triangle = krTTriangle<T>;
  using Points = std::vector<Point>;
  using Triangles = std::vector<Triangle>;

  explicit krContainerMesh(const Units& units, T precision = kDefaultPrecision<T>)
      : krMeasurable(units), precision_(precision) {}
  krContainerMesh(Points points, Triangles triangles, const Units& units, T precision = kDefaultPrecision<T>)
      : krMeasurable(units),
        triangles_(std::move(triangles)),
        points_(std::move(points)),
        precision_(precision) {}
  // Shares the arrays with their other owners: each sees what the others change.
  krContainerMesh(const misc::krAutoPointer<Points>& points, const misc::krAutoPointer<Triangles>& triangles,
                  const Units& units, T precision = kDefaultPrecision<T>)
      : krMeasurable(units), triangles_(triangles), points_(points), precision_(precision) {}
  krContainerMesh(const krContainerMesh&) = default;
  // The other mesh can only be assigned or destroyed afterwards.
  krContainerMesh(krContainerMesh&&) noexcept = default;
  krContainerMesh& operator=(krContainerMesh other) noexcept;

  // How far two coordinates of equal points may differ.
  T GetPrecision() const { return precision_; }

  const Points& GetPoints() const { return points_.Get(); }
  const Points& GetNormals() const { return normals_.Get(); }
  const Triangles& GetTriangles() const { return triangles_.Get(); }
  size_t GetNumberOfNormals() const { return GetNormals().size(); }
  size_t GetNumberOfTriangles() const { return GetTriangles().size(); }
  typename Points::const_iterator GetPointsBegin() const { return GetPoints().begin(); }
  typename Points::const_iterator GetPointsEnd() const { return GetPoints().end(); }
  typename Points::const_iterator GetNormalsBegin() const { return GetNormals().begin(); }
  typename Points::const_iterator GetNormalsEnd() const { return GetNormals().end(); }

  // Writable references and iterators make later copies dear, and end when the mesh is assigned or gets other
  // arrays. Ask for them anew after reading the bounding box, or the box won't follow the changes.
  Points& GetPointsForChange() { return box_.Reset(), points_.HandOut(); }
  Points& GetNormalsForChange() { return normals_.HandOut(); }
  Triangles& GetTrianglesForChange() { return box_.Reset(), triangles_.HandOut(); }
  typename Points::iterator GetPointsBegin() { return GetPointsForChange().begin(); }
  typename Points::iterator GetPointsEnd() { return GetPointsForChange().end(); }
  typename Points::iterator GetNormalsBegin() { return GetNormalsForChange().begin(); }
  typename Points::iterator GetNormalsEnd() { return GetNormalsForChange().end(); }

  // The usual way to change many elements: call change(array). The reference ends with the call, so that
  // later copies stay free.
  template <class Function>
  void ChangePoints(Function&& change) {
    box_.Reset();
    change(points_.Change());
  }
  template <class Function>
  void ChangeNormals(Function&& change) {
    change(normals_.Change());
  }
  template <class Function>
  void ChangeTriangles(Function&& change) {
    box_.Reset();
    change(triangles_.Change());
  }

  // Replaces all points. All triangles must find their corners among them.
  void SetPoints(Points points) {
    box_.Reset();
    points_.StartAnew() = std::move(points);
  }
  // Replaces everything, as builders do.
  void SetArrays(Points points, Triangles triangles, Points normals) {
    SetPoints(std::move(points));
    triangles_.StartAnew() = std::move(triangles);
    normals_.StartAnew() = std::move(normals);
  }
  // Takes other points and triangles, shared with their other owners. Corner normals, units and precision
  // stay.
  void SetData(const misc::krAutoPointer<Points>& points, const misc::krAutoPointer<Triangles>& triangles);
  // Moves one point; a bad index raises krIdxRangeException. Each call that updates the face normals walks
  // over all triangles: to move many points use ChangePoints, then UpdateFaceNormals once.
  void SetPoint(size_t index, const Point& point, bool updateNormals);
  // Computes the face normals of all triangles at a point.
  void UpdateFaceNormalsAtPoint(size_t index);
  // Removes all points, corner normals and triangles.
  void Clear();
  // Multiplies the points. Normals and precision stay.
  void Scale(Units units, const double& factor) override;

  // Becomes the mesh of all collected triangles, with its points welded and sorted by x, y and z within the
  // collector's precision. Without triangles the mesh is cleared and keeps its precision.
  void Assign(const krTriangleCollector<T>& collector);
  // Joins a mesh. Points that both have become one as far as both stand in the order that Assign gives them.
  // Other units raise 3512 and another precision 3515; this mesh stays as it was then.
  void Merge(const krContainerMesh& other);
  // Joins a mesh as it is, without making points one, and computes its face normals anew. Raises as Merge
  // does.
  void Append(const krContainerMesh& other);

  // Becomes the join of several meshes, as Merge joins two; this one may be among them. The triangles stand
  // in the order of the meshes, or else in the order in which the meshes run out of points.
  void JoinSorted(const std::vector<const krContainerMesh*>& meshes, bool inOrderOfMeshes);
  // Raises 3512 or 3515 for meshes that can't be joined.
  void CheckCanJoin(const krContainerMesh& other) const;

  // Whether triangles keep the 16-bit attribute of an STL facet. Here they don't, and setting one raises.
  virtual bool HasTriangleAdditionalData() const { return false; }
  virtual void SetTriangleAdditionalData(size_t triangle, uint16_t value);

 protected:
  krCachedBox<T> box_;

 private:
  krSharedVector<Triangle> triangles_;
  krSharedVector<Point> points_, normals_;
  T precision_;
};

extern template class KR_EXPORT krContainerMesh<double>;
extern template class KR_EXPORT krContainerMesh<float>;

}  // namespace cadcam
