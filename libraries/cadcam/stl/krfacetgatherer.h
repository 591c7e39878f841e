// Turns the facets of an STL file into a mesh.
#pragma once

#include <limits>

#include "cadcam/mesh/pointbits.h"
#include "cadcam/mesh/trianglechecks.h"
#include "cadcam/stl/krstlreader.h"
#include "platform/os/largepages.h"

namespace cadcam {

template <class T>
struct krFacet {
  krTPoint3d<T> normal, corners[3];
};

// Whether a facet may become a triangle: no two corners equal within the tolerance, and a normal. Coordinates
// that aren't finite or beyond the range of boxes raise 3514.
template <class T>
bool IsValidFacet(T tolerance, const krFacet<T>& facet) {
  const auto& [p1, p2, p3] = facet.corners;
  for (const krTPoint3d<T>& p : facet.corners) RequireInRange(p);
  const auto isShort = [tolerance](const krTPoint3d<T>& edge) {
    return std::abs(edge.x) < tolerance && std::abs(edge.y) < tolerance && std::abs(edge.z) < tolerance;
  };
  return !isShort(p2 - p1) && !isShort(p3 - p2) && !isShort(p1 - p3) && !HasVanished(facet.normal);
}

struct krGatherOptions {
  bool useFileNormals = true;
  // Triangles share points that are exactly equal, so that far fewer are left to make one.
  bool sharePoints = true;
};

template <class T>
class krFacetGatherer {
 public:
  krFacetGatherer(T tolerance, const krGatherOptions& options) : tolerance_(tolerance), options_(options) {}

  // Room for a number of facets. Points are fewer where they are shared.
  void Reserve(size_t facets) {
    const size_t points = options_.sharePoints ? facets : 3 * facets;
    os::ReserveLarge(triangles_, facets);
    os::ReserveLarge(points_, points);
  }
  size_t GetCount() const { return triangles_.size(); }

  // Takes the facet if it is valid.
  bool Add(krFacet<T> facet) {
    const auto& [p1, p2, p3] = facet.corners;
    if (!options_.useFileNormals || !HasNormal(facet)) facet.normal = GetFaceNormal(p1, p2, p3);
    if (!IsValidFacet(tolerance_, facet)) return false;
    const uint32_t a = AddPoint(p1), b = AddPoint(p2), c = AddPoint(p3);
    triangles_.emplace_back(a, b, c, facet.normal);
    return true;
  }

  size_t GetPointCount() const { return points_.size(); }

  // Joins the facets that were gathered elsewhere, behind those that are here.
  void Append(const krFacetGatherer& other) {
    const size_t first = points_.size();
    AppendPoints(other);
    AppendTriangles(other, first);
  }
  // The two halves of that may run side by side. The triangles need to know where the points of the other one
  // begin here.
  void AppendPoints(const krFacetGatherer& other) {
    const size_t count = points_.size() + other.points_.size();
    if (count > std::numeric_limits<int32_t>::max()) throw krSTLParserException(3511);
    os::ReserveLarge(points_, count);
    points_.insert(points_.end(), other.points_.begin(), other.points_.end());
    box_.Extend(other.box_);
  }
  void AppendTriangles(const krFacetGatherer& other, size_t firstPoint) {
    const size_t first = triangles_.size();
    os::ReserveLarge(triangles_, first + other.triangles_.size());
    triangles_.insert(triangles_.end(), other.triangles_.begin(), other.triangles_.end());
    for (size_t i = first; i < triangles_.size(); ++i) {
      for (uint32_t& vertex : triangles_[i].vertices) vertex += static_cast<uint32_t>(firstPoint);
    }
  }
  void Clear() {
    table_.Clear();
    points_.clear();
    triangles_.clear();
    box_ = {};
  }

  // Moves the triangles into the mesh.
  void Finish(krTMesh<T>& mesh) {
    mesh.SetData(misc::MakeAutoPointer<std::vector<krTPoint3d<T>>>(std::move(points_)),
                 misc::MakeAutoPointer<std::vector<krTTriangle<T>>>(std::move(triangles_)));
    if (typeid(mesh) == typeid(krTMesh<T>)) mesh.SetBoundingBox(box_);
  }

 private:
  // Some programs write zeros, others no numbers.
  static bool HasNormal(const krFacet<T>& facet) {
    const auto counts = [](T value) { return std::abs(value) > kDefaultPrecision<T>; };
    return counts(facet.normal.x) || counts(facet.normal.y) || counts(facet.normal.z);
  }

  uint32_t AddPoint(const krTPoint3d<T>& p) {
    const auto index = static_cast<uint32_t>(points_.size());
    if (options_.sharePoints) {
      // Neighbours mostly follow each other in a file.
      if (!triangles_.empty()) {
        for (const uint32_t vertex : triangles_.back().vertices)
          if (HaveEqualBits(points_[vertex], p)) return vertex;
      }
      const uint32_t found = table_.FindOrInsert(
          HashPoint(p), index, [&](uint32_t other) { return HaveEqualBits(points_[other], p); });
      if (found != index) return found;
    }
    points_.push_back(p);
    box_.Extend(p);
    return index;
  }

  T tolerance_;
  krGatherOptions options_;
  kr3dBoundingBox<T> box_;
  std::vector<krTPoint3d<T>> points_;
  std::vector<krTTriangle<T>> triangles_;
  krIndexTable table_;
};

}  // namespace cadcam
