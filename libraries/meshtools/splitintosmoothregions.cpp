#include "meshtools/splitintosmoothregions.h"

#include <algorithm>
#include <cmath>

#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/kropenmeshutilities.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/mesh/meshoutlines.h"
#include "mathdef/krangles.h"

namespace meshtools {
namespace {

using cadcam::krOpenMesh;
using Point = cadcam::krTPoint3d<double>;
using Vertex = OpenMesh::VertexHandle;

Point GetPoint(const krOpenMesh& mesh, Vertex vertex) {
  return OpenMeshUtils::krOpenMeshUtilities::ToCadcamPoint(mesh, vertex);
}

// Where a border turns by more than 45 degrees.
struct BoundaryCorner {
  Vertex vertex;
  Point point, in, out;  // both directions along the border
  bool turnsBack;        // by 170 degrees or more: the end of a slit
};

std::vector<BoundaryCorner> FindBoundaryCorners(const krOpenMesh& mesh) {
  const double cosine = std::cos(45 * mathdef::kDegToRad), back = std::cos(170 * mathdef::kDegToRad);
  std::vector<BoundaryCorner> corners;
  for (const std::vector<uint32_t>& loop : cadcam::GetBoundaryLoops(mesh)) {
    const size_t n = loop.size();
    const auto getVertex = [&](size_t i) { return Vertex(static_cast<int>(loop[i % n])); };
    for (size_t i = 0; i < n; ++i) {
      const Point point = GetPoint(mesh, getVertex(i));
      const Point in = (point - GetPoint(mesh, getVertex(i + n - 1))).Normalized();
      const Point out = (GetPoint(mesh, getVertex(i + 1)) - point).Normalized();
      const double turn = in.Dot(out);
      if (turn < cosine) corners.push_back({getVertex(i), point, in, out, turn <= back});
    }
  }
  return corners;
}

// Within 5 degrees of each other, or of the opposite direction.
bool IsAligned(const Point& a, const Point& b) {
  static const double cosine = std::cos(5 * mathdef::kDegToRad);
  const double dot = a.Dot(b);
  return dot * dot >= a.SquaredLength() * b.SquaredLength() * cosine * cosine;
}

bool MayJoin(const BoundaryCorner& a, const BoundaryCorner& b) {
  const Point way = b.point - a.point;
  const auto goesOn = [&](const BoundaryCorner& corner) {
    return IsAligned(way, corner.in) || IsAligned(way, corner.out);
  };
  return (a.turnsBack || b.turnsBack) && goesOn(a) && goesOn(b);
}

// Marks the one or two edges that join both corners in a straight line. False if there are none.
bool MarkConnection(const krOpenMesh& mesh, const BoundaryCorner& a, const BoundaryCorner& b,
                    std::vector<bool>& isBarrier) {
  for (const auto& side : mesh.voh_range(a.vertex)) {
    const Vertex middle = mesh.to_vertex_handle(side);
    const int edge = mesh.edge_handle(side).idx();
    if (middle == b.vertex) return isBarrier[edge] = true;
    const Point first = GetPoint(mesh, middle) - a.point, second = b.point - GetPoint(mesh, middle);
    if (first.Dot(second) < 0 || !IsAligned(first, second)) continue;
    const OpenMesh::HalfedgeHandle rest = mesh.find_halfedge(b.vertex, middle);
    if (rest.is_valid()) return isBarrier[edge] = isBarrier[mesh.edge_handle(rest).idx()] = true;
  }
  return false;
}

// One flag for each edge.
std::vector<bool> MarkBarrierEdges(const krOpenMesh& mesh) {
  std::vector<bool> isBarrier(mesh.n_edges());
  const std::vector<BoundaryCorner> corners = FindBoundaryCorners(mesh);
  std::vector<std::vector<size_t>> cornersAt(corners.empty() ? 0 : mesh.n_vertices());
  for (size_t i = 0; i < corners.size(); ++i) cornersAt[corners[i].vertex.idx()].push_back(i);
  std::vector<size_t> near;
  for (const BoundaryCorner& corner : corners) {
    near.clear();
    const auto add = [&](Vertex vertex) {
      if (vertex == corner.vertex) return;
      const std::vector<size_t>& found = cornersAt[vertex.idx()];
      near.insert(near.end(), found.begin(), found.end());
    };
    for (const Vertex next : mesh.vv_range(corner.vertex)) {
      add(next);
      for (const Vertex afterNext : mesh.vv_range(next)) add(afterNext);
    }
    std::sort(near.begin(), near.end());
    std::any_of(near.begin(), near.end(), [&](size_t i) {
      return MayJoin(corner, corners[i]) && MarkConnection(mesh, corner, corners[i], isBarrier);
    });
  }
  return isBarrier;
}

class RegionSplitter {
 public:
  RegionSplitter(const cadcam::krTMesh<double>& source, std::optional<double> maxNormalAngleDegrees)
      : source_(source), maxAngle_(maxNormalAngleDegrees) {
    CreateOpenMesh(mesh_, source);
    mesh_.update_face_normals();
    isBarrier_ = MarkBarrierEdges(mesh_);
    isVisited_.resize(mesh_.n_faces());
  }

  void Split(krMeshes& regions) {
    for (const OpenMesh::FaceHandle face : mesh_.faces()) {
      if (isVisited_[face.idx()]) continue;
      const cadcam::krTriangleCollector<double> triangles = GrowRegion(face);
      if (triangles.GetTriangles()->empty()) continue;
      regions.emplace_back(new cadcam::krTMesh<double>(source_.GetUnits()));
      regions.back()->Assign(triangles);
    }
  }

 private:
  cadcam::krTriangleCollector<double> GrowRegion(OpenMesh::FaceHandle start) {
    cadcam::krTriangleCollector<double> triangles(source_.GetPrecision());
    std::vector<OpenMesh::FaceHandle> open = {start};
    isVisited_[start.idx()] = true;
    while (!open.empty()) {
      const OpenMesh::FaceHandle face = open.back();
      open.pop_back();
      Point corners[3];
      int count = 0;
      for (const auto& side : mesh_.fh_range(face)) {
        corners[count++] = GetPoint(mesh_, mesh_.from_vertex_handle(side));
        const OpenMesh::FaceHandle next = mesh_.face_handle(mesh_.opposite_halfedge_handle(side));
        if (!next.is_valid() || isVisited_[next.idx()] || isBarrier_[mesh_.edge_handle(side).idx()]) continue;
        if (!IsSmooth(face, next)) continue;
        isVisited_[next.idx()] = true;
        open.push_back(next);
      }
      triangles.AddTriangle(corners[0], corners[1], corners[2]);
    }
    return triangles;
  }

  bool IsSmooth(OpenMesh::FaceHandle a, OpenMesh::FaceHandle b) const {
    if (!maxAngle_) return true;
    const auto getNormal = [&](OpenMesh::FaceHandle face) {
      const auto& normal = mesh_.normal(face);
      return Point(normal[0], normal[1], normal[2]);
    };
    const Point normalA = getNormal(a), normalB = getNormal(b);
    if (normalA.Length() <= 1e-12 || normalB.Length() <= 1e-12) return false;
    const double cosine = normalA.Normalized().Dot(normalB.Normalized());
    return mathdef::SafeAcos(cosine, 1e-10) * mathdef::kRadToDeg <= *maxAngle_ + 1e-12;
  }

  const cadcam::krTMesh<double>& source_;
  std::optional<double> maxAngle_;
  krOpenMesh mesh_;
  std::vector<bool> isBarrier_, isVisited_;
};

}  // namespace

krMeshes SplitMeshesIntoSmoothRegions(const krMeshes& meshes, std::optional<double> maxNormalAngleDegrees) {
  krMeshes regions;
  for (const krMeshPointer& mesh : meshes) RegionSplitter(*mesh, maxNormalAngleDegrees).Split(regions);
  return regions;
}

}  // namespace meshtools
