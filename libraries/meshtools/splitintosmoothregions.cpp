/*
 * Links the triangles of each mesh by their edges and floods them into regions, stopping at sharp
 * bends, at tight rounds and at edges that prolong a slit. All of this happens in the constructor
 * of Regions, whose results are then only read: either copied into one mesh per region or followed
 * along the borders. The public functions differ in the limits they set and in which of the two
 * results they take. Meshes are worked on in parallel, but results keep the order of the input.
 */
#include "meshtools/splitintosmoothregions.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/kropenmeshutilities.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/mesh/meshoutlines.h"
#include "cadcam/mesh/trianglechecks.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

namespace meshtools {
namespace {

using cadcam::krOpenMesh;
using Mesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;
using Vertex = OpenMesh::VertexHandle;
using OpenMeshUtils::krOpenMeshUtilities;

// Where a border turns by more than 45 degrees.
struct BoundaryCorner {
  Vertex vertex;
  Point point, in, out;  // both directions along the border
  bool turnsBack;        // by 170 degrees or more: the end of a slit
};

// Compares the directions before and after each border point by their cosine: 1 is straight on, 0
// a right angle and thus a corner, and -1 the end of a slit. A vertex that is passed more than
// once can yield several corners.
std::vector<BoundaryCorner> FindBoundaryCorners(const krOpenMesh& mesh) {
  const double cosine = std::cos(45 * mathdef::kDegToRad), back = std::cos(170 * mathdef::kDegToRad);
  std::vector<BoundaryCorner> corners;
  for (const std::vector<uint32_t>& loop : cadcam::GetBoundaryLoops(mesh)) {
    const size_t n = loop.size();
    const auto getVertex = [&](size_t i) { return Vertex(static_cast<int>(loop[i % n])); };
    const auto getPoint = [&](size_t i) { return krOpenMeshUtilities::ToCadcamPoint(mesh, getVertex(i)); };
    for (size_t i = 0; i < n; ++i) {
      const Point point = getPoint(i);
      // Adding n before subtracting 1 keeps the unsigned index from dropping below zero; getVertex
      // wraps it round.
      const Point in = (point - getPoint(i + n - 1)).Normalized();
      const Point out = (getPoint(i + 1) - point).Normalized();
      const double turn = in.Dot(out);
      if (turn < cosine) corners.push_back({getVertex(i), point, in, out, turn <= back});
    }
  }
  return corners;
}

// Within 5 degrees of each other, or of the opposite direction.
bool IsAligned(const Point& a, const Point& b) {
  // Squaring the product makes its sign vanish and saves the roots, so neither vector needs to
  // have length 1. For (1, 0, 0) and (-2, 0.1, 0), 4 is at least 4.01 * 0.9924 = 3.98, so these
  // are aligned. A vector of length zero is aligned with everything.
  static const double cosine = std::cos(5 * mathdef::kDegToRad);
  const double dot = a.Dot(b);
  return dot * dot >= a.SquaredLength() * b.SquaredLength() * cosine * cosine;
}

// At least one corner must be the end of a slit, or ordinary corners of a border would be joined
// across the surface. The way between them must also carry on one of the two border directions at
// each corner.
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
  // Stops at the first connection found. A direct edge needs no test of its direction, as MayJoin
  // has compared it with the borders. A way over a middle vertex may bend by 5 degrees: from (0,
  // 0) to (2, 0), one over (1, 0.04) bends by 4.6 and passes, one over (1, 0.05) bends by 5.7 and
  // doesn't.
  for (const auto& side : mesh.voh_range(a.vertex)) {
    const Vertex middle = mesh.to_vertex_handle(side);
    const int edge = mesh.edge_handle(side).idx();
    if (middle == b.vertex) return isBarrier[edge] = true;
    const Point place = krOpenMeshUtilities::ToCadcamPoint(mesh, middle);
    const Point first = place - a.point, second = b.point - place;
    // IsAligned accepts opposite directions too, so the sign has to rule out a way that runs back.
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
    // Sorted so that the order of the corners decides which one is tried first, and not the order
    // of edges around a vertex. Corners reached by several ways appear repeatedly, which does no
    // harm: a failed try marks nothing and the first success ends the loop.
    std::sort(near.begin(), near.end());
    for (const size_t i : near)
      if (MayJoin(corner, corners[i]) && MarkConnection(mesh, corner, corners[i], isBarrier)) break;
  }
  return isBarrier;
}

// The triangles of one mesh, by regions.
class Regions {
 public:
  // The steps build on each other: normals need the exact points, and Grow reads normals, barriers
  // and numbers. Without an angle the normals stay empty, which IsSmooth takes as leave to join
  // everything. The source is kept by reference and must outlive this object.
  Regions(const Mesh& source, std::optional<double> maxNormalAngleDegrees, double smallestRadius = 0)
      : source_(source),
        smallestRadius_(smallestRadius),
        smallestCosine_(maxNormalAngleDegrees
                            ? std::cos((*maxNormalAngleDegrees + kRounding) * mathdef::kDegToRad)
                            : -2) {
    CreateOpenMesh(mesh_, source);
    for (const uint32_t i : GetSourcePoints(mesh_, source)) points_.push_back(source.GetPoints()[i]);
    if (maxNormalAngleDegrees) FindNormals();
    isBarrier_ = MarkBarrierEdges(mesh_);
    numbers_.resize(mesh_.n_faces(), kNone);
    for (const Face face : mesh_.faces()) {
      if (numbers_[face.idx()] == kNone) Grow(face);
    }
  }

  // Empty for regions without an area.
  krMeshes MakeMeshes() const {
    // Regions without an area keep their empty place, so that an index means the same region here
    // and in FindBorders.
    krMeshes meshes;
    std::vector<uint32_t> places(mesh_.n_vertices(), kNone);  // in the mesh of a region
    for (const std::vector<Face>& region : regions_) {
      meshes.push_back(MakeMesh(region, places));
      // Only the entries that this region has used are reset, as its neighbours share vertices
      // with it. Clearing the whole list for each region would cost far more on meshes with many
      // small ones.
      for (const Face face : region) {
        for (const Vertex vertex : mesh_.fv_range(face)) places[vertex.idx()] = kNone;
      }
    }
    return meshes;
  }

  std::vector<std::vector<cadcam::krPointList>> FindBorders() const {
    std::vector<std::vector<cadcam::krPointList>> borders(regions_.size());
    const auto isBorder = [&](uint32_t side) { return IsBorder(Halfedge(static_cast<int>(side))); };
    for (const std::vector<uint32_t>& loop : cadcam::GetBorderHalfedges(mesh_, isBorder)) {
      const Halfedge start(static_cast<int>(loop[0]));
      cadcam::krPointList& line = borders[GetNumber(start)].emplace_back();
      // The start of the first side and then the end of each side: a loop of three sides gives
      // four points, the last equal to the first.
      line.push_back(points_[mesh_.from_vertex_handle(start).idx()]);
      for (const uint32_t side : loop)
        line.push_back(points_[mesh_.to_vertex_handle(Halfedge(static_cast<int>(side))).idx()]);
    }
    return borders;
  }

 private:
  using Face = OpenMesh::FaceHandle;
  using Halfedge = OpenMesh::HalfedgeHandle;
  static constexpr uint32_t kNone = 0xFFFFFFFF;
  static constexpr double kRounding =
      0.01;  // degrees that facets are turned by where files round their points

  std::array<Point, 3> GetCorners(Face face) const {
    std::array<Point, 3> corners;
    int count = 0;
    for (const Vertex vertex : mesh_.fv_range(face)) corners[count++] = points_[vertex.idx()];
    return corners;
  }

  krMeshPointer MakeMesh(const std::vector<Face>& region, std::vector<uint32_t>& places) const {
    const cadcam::krTriangleCollector<double> checker(source_.GetPrecision());
    Mesh::Points points;
    Mesh::Triangles triangles;
    for (const Face face : region) {
      const auto corners = GetCorners(face);
      // Skipped before any of its vertices gets a place, so no unused points end up in the mesh.
      if (!checker.IsValidTriangle(corners[0], corners[1], corners[2])) continue;
      triangles.emplace_back(0, 0, 0, cadcam::GetFaceNormal(corners[0], corners[1], corners[2]));
      int count = 0;
      // Goes round the vertices in the same order as GetCorners, so that corners[count] belongs to
      // this vertex. A vertex gets its place when it is first met, and later triangles of the
      // region share it.
      for (const Vertex vertex : mesh_.fv_range(face)) {
        uint32_t& place = places[vertex.idx()];
        if (place == kNone) {
          place = static_cast<uint32_t>(points.size());
          points.push_back(corners[count]);
        }
        triangles.back().vertices[count++] = place;
      }
    }
    if (triangles.empty()) return {};
    return krMeshPointer(
        new Mesh(std::move(points), std::move(triangles), source_.GetUnits(), source_.GetPrecision()));
  }

  void FindNormals() {
    for (const Face face : mesh_.faces()) {
      const auto corners = GetCorners(face);
      const Point normal = cadcam::GetFaceNormal(corners[0], corners[1], corners[2]);
      // A zero point stands for a missing normal and keeps the list in step with the face indices.
      normals_.push_back(cadcam::HasVanished(normal) ? Point() : normal.Normalized());
    }
  }

  // Only neighbours are compared, so small bends may add up: at a limit of 30 degrees, a cylinder
  // of 24 facets that turn by 15 each stays whole. For the same reason a barrier or a sharp edge
  // separates its two sides only if no other way leads round it.
  void Grow(Face start) {
    const auto number = static_cast<uint32_t>(regions_.size());
    std::vector<Face>& region = regions_.emplace_back();
    std::vector<Face> open = {start};
    numbers_[start.idx()] = number;
    while (!open.empty()) {
      const Face face = open.back();
      open.pop_back();
      region.push_back(face);
      for (const auto& side : mesh_.fh_range(face)) {
        const Face next = mesh_.face_handle(mesh_.opposite_halfedge_handle(side));
        if (!next.is_valid() || numbers_[next.idx()] != kNone) continue;
        if (isBarrier_[mesh_.edge_handle(side).idx()] || !IsSmooth(side, face, next)) continue;
        // Numbered when it is put on the list and not when it is taken off, or several neighbours
        // could add the same triangle.
        numbers_[next.idx()] = number;
        open.push_back(next);
      }
    }
  }

  // Both share this side. Triangles without a normal stand alone.
  bool IsSmooth(Halfedge side, Face a, Face b) const {
    if (normals_.empty()) return true;
    const Point &normalA = normals_[a.idx()], &normalB = normals_[b.idx()];
    if (normalA == Point() || normalB == Point()) return false;
    const double cosine = normalA.Dot(normalB);
    return cosine >= smallestCosine_ && (smallestRadius_ <= 0 || IsWide(side, a, b, cosine));
  }
  // Enough for their turn. Points may lie a little off their surface: so much counts as even.
  bool IsWide(Halfedge side, Face a, Face b, double cosineOfTurn) const {
    static const double kEven = std::cos(1 * mathdef::kDegToRad);
    if (cosineOfTurn >= kEven) return true;
    // On a round, the facets' middles are about radius times turn apart. Both sides of that
    // comparison are multiplied by the length of the edge, which avoids a division. Two triangles
    // of area 5 at an edge of 10, turning by 15 degrees (0.262), have 10 against 7.9 at radius 3
    // and are joined; at radius 4 it is 10.5, and they are cut.
    const double length =
        Distance(points_[mesh_.from_vertex_handle(side).idx()], points_[mesh_.to_vertex_handle(side).idx()]);
    // Half of both triangles' widths across it.
    return GetArea(a) + GetArea(b) >= smallestRadius_ * std::acos(cosineOfTurn) * length;
  }
  double GetArea(Face face) const {
    const auto [a, b, c] = GetCorners(face);
    return (b - a).Cross(c - a).Length() / 2;
  }

  uint32_t GetNumber(Halfedge side) const {
    const Face face = mesh_.face_handle(side);
    return face.is_valid() ? numbers_[face.idx()] : kNone;
  }
  // An edge between two regions is a border from either side, so each region gets a line of its
  // own. A side without a triangle is none, though its opposite is.
  bool IsBorder(Halfedge side) const {
    const uint32_t number = GetNumber(side);
    return number != kNone && number != GetNumber(mesh_.opposite_halfedge_handle(side));
  }

  const Mesh& source_;
  double smallestRadius_;
  double smallestCosine_;
  krOpenMesh mesh_;
  std::vector<Point> points_;  // of the vertices, as exact as the source has them
  std::vector<Point> normals_;
  std::vector<bool> isBarrier_;
  std::vector<uint32_t> numbers_;  // of the region, for each triangle
  std::vector<std::vector<Face>> regions_;
};

// What collect(mesh) appends for each mesh, one after the other.
template <class Item, class Function>
std::vector<Item> CollectFromMeshes(const krMeshes& meshes, const Function& collect) {
  // Each task writes only to the list of its own mesh, so no lock is needed, and joining the lists
  // afterwards keeps the order of the meshes.
  std::vector<std::vector<Item>> lists(meshes.size());
  misc::krParallelForEach({.chunkSize = 1}, meshes,
                          [&](const auto& mesh, size_t i) { collect(*mesh, lists[i]); });
  std::vector<Item> all;
  for (std::vector<Item>& list : lists) std::ranges::move(list, std::back_inserter(all));
  return all;
}

krMeshes Split(const krMeshes& meshes, std::optional<double> maxNormalAngleDegrees, double smallestRadius) {
  return CollectFromMeshes<krMeshPointer>(meshes, [&](const Mesh& mesh, krMeshes& result) {
    result = Regions(mesh, maxNormalAngleDegrees, smallestRadius).MakeMeshes();
    std::erase_if(result, [](const krMeshPointer& region) { return !region; });
  });
}

}  // namespace

krMeshes SplitMeshesIntoSmoothRegions(const krMeshes& meshes, std::optional<double> maxNormalAngleDegrees) {
  return Split(meshes, maxNormalAngleDegrees, 0);
}

krMeshes SplitMeshesAtRounds(const krMeshes& meshes, double maxNormalAngleDegrees, double smallestRadius) {
  return Split(meshes, maxNormalAngleDegrees, smallestRadius);
}

std::vector<krSurfacePatch> SplitMeshesIntoPatches(const krMeshes& meshes) {
  return CollectFromMeshes<krSurfacePatch>(meshes, [](const Mesh& mesh, std::vector<krSurfacePatch>& result) {
    // No angle is given, so only missing links and barriers separate patches.
    const Regions regions(mesh, {});
    krMeshes patches = regions.MakeMeshes();
    auto borders = regions.FindBorders();
    for (size_t i = 0; i < patches.size(); ++i) {
      // Empty patches are passed over only here, after the pairing by index; removing them earlier
      // would give patches the wrong borders.
      if (patches[i]) result.push_back({std::move(patches[i]), std::move(borders[i])});
    }
  });
}

std::vector<cadcam::krPointList> FindBordersOfSmoothRegions(const krMeshes& meshes,
                                                            double maxNormalAngleDegrees) {
  return CollectFromMeshes<cadcam::krPointList>(meshes, [&](const Mesh& mesh, auto& result) {
    // The borders hold copies of the points, so they may outlive the temporary Regions. Regions
    // without an area contribute theirs too, as no mesh is made that could turn out empty.
    for (auto& borders : Regions(mesh, maxNormalAngleDegrees).FindBorders())
      std::ranges::move(borders, std::back_inserter(result));
  });
}

}  // namespace meshtools
