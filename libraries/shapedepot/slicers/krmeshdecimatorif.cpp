#include "shapedepot/slicers/krmeshdecimatorif.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <queue>
#include <tuple>

#include "cadcam/mesh/krindextable.h"
#include "cadcam/mesh/kropenmeshtraits.h"
#include "meshtools/orientmesh.h"
#include "misc/threads/krparallelfor.h"
#include "shapedepot/slicers/surfaceband.h"

#include <OpenMesh/Core/Geometry/QuadricT.hh>
#include <OpenMesh/Tools/Decimater/CollapseInfoT.hh>

namespace {

using Mesh = cadcam::krTMesh<double>;
using cadcam::krOpenMesh;
using Point = cadcam::krTPoint3d<double>;
using Triangle = cadcam::krTriangleCorners;
using Vertex = OpenMesh::VertexHandle;
using Face = OpenMesh::FaceHandle;
using Halfedge = OpenMesh::HalfedgeHandle;
using Collapse = OpenMesh::Decimater::CollapseInfoT<krOpenMesh>;  // v0 goes to v1

Point ToPoint(const OpenMesh::Vec3f& p) {
  return {p[0], p[1], p[2]};
}

Triangle GetTriangle(const krOpenMesh& mesh, Face face) {
  auto vertex = mesh.cfv_iter(face);
  const Point a = ToPoint(mesh.point(*vertex)), b = ToPoint(mesh.point(*++vertex));
  return {a, b, ToPoint(mesh.point(*++vertex))};
}

// Tells whether a mesh stays within the tolerance of its old surface. Both surfaces consist of triangles, so
// that they are farthest apart where one has a corner or where edges of both cross. The new corners are old
// ones. Without a band round the old surface only the old corners count.
class SurfaceKeeper {
 public:
  SurfaceKeeper(const krOpenMesh& mesh, double tolerance, const SurfaceBand* oldSurface)
      : mesh_(mesh), tolerance_(tolerance), oldSurface_(oldSurface), oldPoints_(mesh.n_faces()) {
    for (const Vertex vertex : mesh.vertices()) isFlat_.push_back(IsFlat(vertex));
    for (const OpenMesh::EdgeHandle edge : mesh.edges()) AddRidge(mesh.halfedge_handle(edge, 0));
  }

  bool Allows(const Collapse& collapse) const;
  void Note(const Collapse& collapse);  // after it was done

 private:
  bool IsFlat(Vertex vertex) const;
  void AddRidge(Halfedge edge);

  const krOpenMesh& mesh_;
  double tolerance_;
  const SurfaceBand* oldSurface_;
  std::vector<bool> isFlat_;  // the old surface round a vertex, which has no corner there then
  std::vector<std::vector<Point>> oldPoints_;  // that no vertex holds, by the face that is nearest now
};

bool SurfaceKeeper::IsFlat(Vertex vertex) const {
  Point normal;
  for (const Face face : mesh_.vf_range(vertex)) {
    const Triangle triangle = GetTriangle(mesh_, face);
    const Point other = cadcam::GetFaceNormal(triangle.p0, triangle.p1, triangle.p2);
    if (other.SquaredLength() > normal.SquaredLength()) normal = other;
  }
  if (normal == Point()) return false;
  normal.Normalize();
  const Point place = ToPoint(mesh_.point(vertex));
  const double rounding = 1e-6 * std::max({std::abs(place.x), std::abs(place.y), std::abs(place.z)});
  return std::ranges::all_of(mesh_.vv_range(vertex), [&](Vertex other) {
    return std::abs(normal.Dot(ToPoint(mesh_.point(other)) - place)) <= rounding;
  });
}

// New edges that cross a ridge lie much nearer to the faces beside it than the ridge does to them: some of
// its points count like corners.
void SurfaceKeeper::AddRidge(Halfedge edge) {
  if (mesh_.is_boundary(mesh_.edge_handle(edge))) return;
  const Face face = mesh_.face_handle(edge);
  const auto getNormal = [&](Face side) {
    const Triangle triangle = GetTriangle(mesh_, side);
    return cadcam::GetFaceNormal(triangle.p0, triangle.p1, triangle.p2);
  };
  const Point normal = getNormal(face), other = getNormal(mesh_.opposite_face_handle(edge));
  constexpr double kSmooth = 0.9;  // a cosine
  if (normal.Dot(other) > kSmooth * normal.Length() * other.Length()) return;
  const Point start = ToPoint(mesh_.point(mesh_.from_vertex_handle(edge)));
  const Point way = ToPoint(mesh_.point(mesh_.to_vertex_handle(edge))) - start;
  for (const double part : {0.2, 0.4, 0.6, 0.8})
    oldPoints_[static_cast<size_t>(face.idx())].push_back(start + way * part);
}

bool SurfaceKeeper::Allows(const Collapse& collapse) const {
  const Point target = ToPoint(collapse.p1), gone = ToPoint(collapse.p0);
  std::vector<Triangle> triangles;
  std::vector<Point> points;
  if (!isFlat_[static_cast<size_t>(collapse.v0.idx())]) points.push_back(gone);
  for (const Face face : mesh_.vf_range(collapse.v0)) {
    const std::vector<Point>& removed = oldPoints_[static_cast<size_t>(face.idx())];
    points.insert(points.end(), removed.begin(), removed.end());
    if (face == collapse.fl || face == collapse.fr) continue;
    Triangle triangle = GetTriangle(mesh_, face);
    for (Point* corner : {&triangle.p0, &triangle.p1, &triangle.p2}) {
      if (*corner == gone) *corner = target;
    }
    triangles.push_back(triangle);
  }
  const auto isNear = [&](const Point& point) {
    return std::ranges::any_of(triangles, [&](const Triangle& triangle) {
      return SquaredDistance(point, ClosestPointOnTriangle3d(triangle, point)) <= tolerance_ * tolerance_;
    });
  };
  if (!std::ranges::all_of(points, isNear)) return false;
  if (!oldSurface_) return true;
  // Edges of one triangle may lie beside both faces of a thin wall.
  for (const Triangle& triangle : triangles) {
    const Point &a = triangle.p0, &b = triangle.p1, &c = triangle.p2;
    const Point opposite = a == target ? (b + c) / 2 : b == target ? (c + a) / 2 : (a + b) / 2;
    if (!oldSurface_->Contains(target, opposite)) return false;
  }
  for (const Vertex vertex : mesh_.vv_range(collapse.v0)) {
    if (vertex != collapse.v1 && vertex != collapse.vl && vertex != collapse.vr &&
        !oldSurface_->Contains(target, ToPoint(mesh_.point(vertex))))
      return false;
  }
  return true;
}

// What the old faces kept goes to the new ones.
void SurfaceKeeper::Note(const Collapse& collapse) {
  std::vector<Point> points;
  if (!isFlat_[static_cast<size_t>(collapse.v0.idx())]) points.push_back(ToPoint(collapse.p0));
  const auto take = [&](Face face) {
    std::vector<Point>& removed = oldPoints_[static_cast<size_t>(face.idx())];
    points.insert(points.end(), removed.begin(), removed.end());
    removed.clear();
  };
  for (const Face face : {collapse.fl, collapse.fr}) {
    if (face.is_valid()) take(face);
  }
  std::vector<std::pair<Face, Triangle>> triangles;
  for (const Face face : mesh_.vf_range(collapse.v1)) {
    take(face);
    triangles.emplace_back(face, GetTriangle(mesh_, face));
  }
  for (const Point& point : points) {
    const auto nearest = std::ranges::min_element(triangles, {}, [&](const auto& candidate) {
      return SquaredDistance(point, ClosestPointOnTriangle3d(candidate.second, point));
    });
    if (nearest != triangles.end()) oldPoints_[static_cast<size_t>(nearest->first.idx())].push_back(point);
  }
}

// Removes points in the order of what they cost: the squared distances of their neighbours from the planes
// of all old triangles round both. Whether the surface stays near enough is only asked when its turn comes.
// With a band round the old surface the cost only decides the order; otherwise it is limited, too.
class Thinner {
 public:
  Thinner(krOpenMesh& mesh, double tolerance, const SurfaceBand* oldSurface)
      : mesh_(mesh),
        isCareful_(oldSurface),
        limit_(isCareful_ ? 1e308 : 2 * tolerance * tolerance),
        rounding_(1e-6 * tolerance * tolerance),
        keeper_(mesh, tolerance, oldSurface),
        planes_(mesh.n_vertices()),
        stamps_(mesh.n_vertices()),
        isMoved_(mesh.n_edges()) {
    for (const Face face : mesh.faces()) AddPlane(face);
  }

  void Run() {
    for (const Vertex vertex : mesh_.vertices()) Queue(vertex);
    while (!queue_.empty()) {
      const Entry entry = queue_.top();
      queue_.pop();
      if (entry.stamp != stamps_[static_cast<size_t>(entry.vertex.idx())]) continue;
      // Neighbours of neighbours may have changed since.
      const auto [cost, way] = FindWay(entry.vertex, entry.rank);
      if (!way.is_valid()) continue;
      const Collapse collapse(mesh_, way);
      if (cost > entry.cost)
        Queue(entry.vertex, entry.rank);
      else if (!keeper_.Allows(collapse))
        Queue(entry.vertex, entry.rank + 1);
      else
        Remove(collapse);
    }
  }

  // Whether all edges that were moved do.
  bool StaysWithin(const SurfaceBand& band) const {
    std::vector<Halfedge> moved;
    for (const OpenMesh::EdgeHandle edge : mesh_.edges()) {
      if (isMoved_[static_cast<size_t>(edge.idx())]) moved.push_back(mesh_.halfedge_handle(edge, 0));
    }
    std::atomic<bool> isWithin = true;
    misc::krParallelForEach({}, moved, [&](const Halfedge& edge) {
      if (isWithin && !band.Contains(ToPoint(mesh_.point(mesh_.from_vertex_handle(edge))),
                                     ToPoint(mesh_.point(mesh_.to_vertex_handle(edge)))))
        isWithin = false;
    });
    return isWithin;
  }

 private:
  using Quadric = OpenMesh::Geometry::Quadricd;
  struct Entry {
    double cost;
    Vertex vertex;
    size_t rank;  // among the vertex's ways
    uint32_t stamp;
    // In flat faces all cost the same. Row by row they would leave ever longer triangles.
    auto GetTurn() const {
      return std::tuple(cost, cadcam::krIndexTable::Hash({static_cast<uint64_t>(vertex.idx())}), vertex);
    }
    bool operator>(const Entry& other) const { return GetTurn() > other.GetTurn(); }
  };
  Quadric& GetPlanes(Vertex vertex) { return planes_[static_cast<size_t>(vertex.idx())]; }

  void AddPlane(Face face) {
    const Triangle triangle = GetTriangle(mesh_, face);
    const Point cross = cadcam::GetFaceNormal(triangle.p0, triangle.p1, triangle.p2);
    const double length = cross.Length();
    if (length == 0) return;
    const Point normal = cross / length;
    Quadric plane(normal.x, normal.y, normal.z, -normal.Dot(triangle.p0));
    if (isCareful_) plane *= length;  // large triangles matter more
    for (const Vertex vertex : mesh_.fv_range(face)) GetPlanes(vertex) += plane;
  }

  // By its rank; the cheapest has rank 0. None where there are fewer.
  std::pair<double, Halfedge> FindWay(Vertex vertex, size_t rank) {
    std::vector<std::pair<double, Halfedge>> ways;
    for (const Halfedge way : mesh_.voh_range(vertex)) {
      const Vertex target = mesh_.to_vertex_handle(way);
      Quadric planes = GetPlanes(vertex);
      planes += GetPlanes(target);
      const double cost = planes(mesh_.point(target));
      if (cost <= limit_) ways.emplace_back(cost, way);
    }
    std::ranges::sort(ways);
    for (const auto& way : ways) {
      if (IsPossible(Collapse(mesh_, way.second)) && rank-- == 0) return way;
    }
    return {0, Halfedge()};
  }

  bool IsPossible(const Collapse& collapse) {
    if (!mesh_.is_collapse_ok(collapse.v0v1)) return false;
    // The last four points of a body.
    if (mesh_.find_halfedge(collapse.vl, collapse.vr).is_valid() && mesh_.valence(collapse.vl) == 3 &&
        mesh_.valence(collapse.vr) == 3)
      return false;
    // Turned triangles would lie over others.
    const Point target = ToPoint(collapse.p1), gone = ToPoint(collapse.p0);
    for (const Face face : mesh_.vf_range(collapse.v0)) {
      if (face == collapse.fl || face == collapse.fr) continue;
      Triangle triangle = GetTriangle(mesh_, face);
      const Point before = cadcam::GetFaceNormal(triangle.p0, triangle.p1, triangle.p2);
      for (Point* corner : {&triangle.p0, &triangle.p1, &triangle.p2}) {
        if (*corner == gone) *corner = target;
      }
      const Point after = cadcam::GetFaceNormal(triangle.p0, triangle.p1, triangle.p2);
      if (after.Dot(before) < 0 || after == Point()) return false;
    }
    return true;
  }

  // Points on borders stay, and those in the middle of large fans until most of their neighbours have gone:
  // to look at each way takes long there.
  void Queue(Vertex vertex, size_t rank = 0) {
    constexpr uint32_t kMostNeighbours = 50;
    const uint32_t stamp = ++stamps_[static_cast<size_t>(vertex.idx())];
    if (mesh_.is_boundary(vertex) || mesh_.valence(vertex) > kMostNeighbours) return;
    const auto [cost, way] = FindWay(vertex, rank);
    if (way.is_valid()) queue_.push({std::max(cost, rounding_), vertex, rank, stamp});
  }

  void Remove(const Collapse& collapse) {
    std::vector<Vertex> around;
    for (const Halfedge way : mesh_.voh_range(collapse.v0)) {
      around.push_back(mesh_.to_vertex_handle(way));
      isMoved_[static_cast<size_t>(mesh_.edge_handle(way).idx())] = true;
    }
    mesh_.collapse(collapse.v0v1);
    ++stamps_[static_cast<size_t>(collapse.v0.idx())];
    GetPlanes(collapse.v1) += GetPlanes(collapse.v0);
    keeper_.Note(collapse);
    for (const Vertex vertex : around) Queue(vertex);
  }

  krOpenMesh& mesh_;
  const bool isCareful_;
  // Each triangle counts at its three corners. With 3, every third wheel would stray.
  const double limit_;
  const double rounding_;  // costs below it count as equal
  SurfaceKeeper keeper_;
  std::vector<Quadric> planes_;   // of the old triangles round each vertex and those that went to it
  std::vector<uint32_t> stamps_;  // only the last entry of a vertex counts
  std::vector<bool> isMoved_;     // edges
  std::priority_queue<Entry, std::vector<Entry>, std::greater<>> queue_;
};

// A fast one measures the new edges only at the end, and starts again if they are too far off.
krOpenMesh Thin(const Mesh& mesh, double tolerance, bool isFast) {
  krOpenMesh thinned;
  meshtools::CreateOpenMesh(thinned, mesh);
  std::vector<Triangle> triangles;
  for (const Face face : thinned.faces()) triangles.push_back(GetTriangle(thinned, face));
  const SurfaceBand oldSurface(std::move(triangles), tolerance);
  Thinner thinner(thinned, tolerance, isFast ? nullptr : &oldSurface);
  thinner.Run();
  if (isFast && !thinner.StaysWithin(oldSurface)) return Thin(mesh, tolerance, false);
  thinned.garbage_collection();
  return thinned;
}

}  // namespace

void krMeshDecimatorIf::Decimate(Mesh& mesh, double tolerance, MeshDecimationMode mode) {
  const Mesh mended = meshtools::MendMesh(mesh);
  // Half-edge meshes have single precision, which is finest near the origin.
  Mesh centred = mended;
  centred.ChangePoints([](std::vector<Point>& points) {
    if (points.empty()) return;
    const Point first = points.front();
    for (Point& point : points) point -= first;
  });
  const bool isFast = mode == MeshDecimationMode::Old || mode == MeshDecimationMode::Fast;
  // Beside a sharp ridge the old surface was found up to 4 % farther from the new one than the new edges
  // are from it.
  const krOpenMesh thinned = Thin(centred, 0.95 * tolerance, isFast);

  std::vector<Point> points;
  for (const uint32_t i : meshtools::GetSourcePoints(thinned, centred))
    points.push_back(mended.GetPoints()[i]);
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (const auto face : thinned.faces()) {
    uint32_t corners[3], *corner = corners;
    for (const auto vertex : thinned.fv_range(face)) *corner++ = static_cast<uint32_t>(vertex.idx());
    triangles.emplace_back(corners[0], corners[1], corners[2],
                           cadcam::GetFaceNormal(points[corners[0]], points[corners[1]], points[corners[2]]));
  }
  mesh.SetArrays(std::move(points), std::move(triangles), {});
}
