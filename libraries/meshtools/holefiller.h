// Lids over the holes of a mesh.
#pragma once

#include <span>
#include <unordered_set>
#include <vector>

#include "meshtools/indexedmesh.h"

namespace meshtools {

// Closes one hole after the other. Where an edge of a lid joined points that an edge of the mesh joins
// already, four triangles would meet there, and the mesh would stay open: no lid has such an edge.
class HoleFiller {
 public:
  // Takes the borders as FindBorders gives them.
  HoleFiller(IndexedMesh& mesh, const std::vector<std::vector<uint32_t>>& borders);

  // The points run against the triangles beside them. A slit has two ends, which are places among them.
  void Fill(const std::vector<uint32_t>& hole, std::span<const size_t> slitEnds);

 private:
  using Triangles = std::vector<IndexedMesh::Triangle>;

  const IndexedMesh::Point& GetPoint(uint32_t i) const { return mesh_.points[i]; }
  IndexedMesh::Point GetMiddle(const std::vector<uint32_t>& hole) const;
  bool HasTakenEdge(const std::vector<uint32_t>& hole, const Triangles& lid) const;

  // Nothing where they find no lid.
  Triangles Span(const std::vector<uint32_t>& hole) const;
  Triangles CloseSlit(std::vector<uint32_t> hole, size_t start, size_t end) const;
  Triangles CutFlatLid(const std::vector<uint32_t>& hole) const;
  Triangles MakeFan(const std::vector<uint32_t>& hole);

  IndexedMesh& mesh_;
  std::unordered_set<uint64_t> edges_;  // between points on borders
};

}  // namespace meshtools
