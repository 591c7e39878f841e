// Triangles that know their neighbours by common points, for work on borders.
#pragma once

#include <array>
#include <unordered_map>
#include <vector>

#include "cadcam/mesh/krtmesh.h"

namespace meshtools {

struct IndexedMesh {
  using Point = cadcam::krTPoint3d<double>;
  using Triangle = std::array<uint32_t, 3>;

  std::vector<Point> points;
  std::vector<Triangle> triangles;

  IndexedMesh() = default;
  // Of the mended mesh: see MendMesh. Triangles without an area drop out if they hang together with no
  // others.
  explicit IndexedMesh(const cadcam::krTMesh<double>& mesh);
  void WriteTo(cadcam::krTMesh<double>& mesh) const;  // without points that no triangle uses

  uint32_t GetStart(uint32_t side) const { return triangles[side / 3][side % 3]; }
  uint32_t AddPoint(const Point& point) {
    points.push_back(point);
    return static_cast<uint32_t>(points.size() - 1);
  }
};

// Side 3 * t + k runs from corner k of triangle t to the next.
inline constexpr uint32_t kNoSide = 0xFFFFFFFF;
inline uint32_t GetNextSide(uint32_t side) {
  return side % 3 == 2 ? side - 2 : side + 1;
}
inline uint32_t GetSideBefore(uint32_t side) {
  return side % 3 == 0 ? side + 2 : side - 1;
}

// For each side the one that runs the other way. Borders have none, and neither have sides where more than
// two triangles meet or two run the same way.
std::vector<uint32_t> FindTwins(const IndexedMesh& mesh);
// Of unit length. Triangles without an area take the normal of a neighbour.
std::vector<IndexedMesh::Point> FindNormals(const IndexedMesh& mesh, const std::vector<uint32_t>& twins);
// How much surface lies round the end of a side on a border, in radians, and the next side without a twin
// there.
struct SurfaceAngle {
  double angle;
  uint32_t end;
};
SurfaceAngle MeasureSurfaceAngle(const IndexedMesh& mesh, const std::vector<uint32_t>& twins, uint32_t side);
// Whether a border runs back almost as it came: between two patches, and not round the tip of a triangle.
bool IsSlitEnd(const IndexedMesh& mesh, const std::vector<uint32_t>& twins, uint32_t side, uint32_t next);
// The sides along each border, in the direction of their triangles. No border passes a point twice. Where
// patches meet, what is open between them has a border of its own.
std::vector<std::vector<uint32_t>> FindBorders(const IndexedMesh& mesh);

// New points along edges, from the end with the lower index to the other.
class EdgeSplits {
 public:
  std::vector<uint32_t>& operator()(uint32_t a, uint32_t b);
  const std::vector<uint32_t>* Find(uint32_t a, uint32_t b) const;
  bool IsEmpty() const { return chains_.empty(); }

 private:
  std::unordered_map<uint64_t, std::vector<uint32_t>> chains_;
  std::vector<char> isEnd_;  // of an edge with new points
};
// Cuts the triangles beside these edges. Returns for each triangle the one that it comes from.
std::vector<uint32_t> SplitEdges(IndexedMesh& mesh, const EdgeSplits& splits);

// Boxes that touch overlap.
inline bool DoBoxesOverlap(const cadcam::kr3dBoundingBox<double>& a,
                           const cadcam::kr3dBoundingBox<double>& b) {
  return a.min.x <= b.max.x && a.min.y <= b.max.y && a.min.z <= b.max.z && b.min.x <= a.max.x &&
         b.min.y <= a.max.y && b.min.z <= a.max.z;
}

}  // namespace meshtools
