/*
 * Removes triangles from a half-edge mesh that would spoil its normals, and evens out vertex
 * normals along seams. The removal marks elements as deleted while it loops over their numbers;
 * only afterwards does a common step drop them and compute the normals anew, which the next search
 * for missing normals then reads. The evening-out looks for the nearest border edge of another
 * patch and mixes its normals with those of the vertex. It moves no points, but needs valid face
 * and vertex normals.
 */
#include "meshtools/cleanblademesh.h"

#include <algorithm>
#include <cmath>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/kropenmeshutilities.h"

namespace meshtools {
namespace {

using cadcam::krOpenMesh;
using Point = cadcam::krTPoint3d<double>;
using Vertex = OpenMesh::VertexHandle;
using Halfedge = OpenMesh::HalfedgeHandle;
using Face = OpenMesh::FaceHandle;

Point GetPoint(const krOpenMesh& mesh, Vertex vertex) {
  return OpenMeshUtils::krOpenMeshUtilities::ToCadcamPoint(mesh, vertex);
}

Point GetWay(const krOpenMesh& mesh, Halfedge halfedge) {
  return GetPoint(mesh, mesh.to_vertex_handle(halfedge)) - GetPoint(mesh, mesh.from_vertex_handle(halfedge));
}

// After changes.
void Tidy(krOpenMesh& mesh) {
  // Renumbers the elements, so handles from before this call must not be used afterwards. The face
  // normals come first, as the vertex normals are computed from them.
  mesh.garbage_collection();
  mesh.update_face_normals();
  mesh.update_vertex_normals();
}

// Collapsing moves the start of a half-edge into its end, so the direction decides which vertex
// survives. The opposite direction is tried only if the mesh's links forbid the first; false means
// that nothing was changed.
bool CollapseEitherWay(krOpenMesh& mesh, Halfedge halfedge) {
  for (const Halfedge way : {halfedge, mesh.opposite_halfedge_handle(halfedge)}) {
    if (!mesh.is_collapse_ok(way)) continue;
    mesh.collapse(way);
    return true;
  }
  return false;
}

void RemoveZeroNormalVertices(krOpenMesh& mesh) {
  bool isChanged = false;
  // Deleted elements keep their numbers until Tidy, so the count is stable during the loop and the
  // status has to be looked at. Normals aren't refreshed in between either.
  for (size_t i = 0; i < mesh.n_vertices(); ++i) {
    const Vertex vertex(static_cast<int>(i));
    if (mesh.status(vertex).deleted() || mesh.normal(vertex) != krOpenMesh::Normal(0, 0, 0)) continue;
    isChanged = true;
    const Halfedge out = mesh.halfedge_handle(vertex);
    // A vertex without edges has nothing to collapse.
    if (!out.is_valid()) {
      mesh.delete_vertex(vertex);
      continue;
    }
    const Halfedge in = mesh.prev_halfedge_handle(out);
    const bool isOutShorter = GetWay(mesh, out).SquaredLength() < GetWay(mesh, in).SquaredLength();
    const Halfedge shorter = isOutShorter ? out : in;
    if (CollapseEitherWay(mesh, shorter)) continue;
    const Face face = mesh.face_handle(shorter);
    // One side of the edge may be the border, where there is no face to delete; then the face on
    // the other side goes.
    mesh.delete_face(face.is_valid() ? face : mesh.opposite_face_handle(shorter));
  }
  if (isChanged) Tidy(mesh);
}

// The half-edge that starts at a corner with the border on both sides; collapsing it takes the corner off.
Halfedge FindBoundaryTip(const krOpenMesh& mesh, Face face) {
  for (const Halfedge halfedge : mesh.fh_range(face)) {
    if (mesh.is_boundary(mesh.edge_handle(halfedge)) &&
        mesh.is_boundary(mesh.edge_handle(mesh.prev_halfedge_handle(halfedge))))
      return halfedge;
  }
  return Halfedge();
}

bool IsSmall(const krOpenMesh& mesh, Face face, double tolerance) {
  const Halfedge first = mesh.halfedge_handle(face), second = mesh.next_halfedge_handle(first);
  const Point a = GetWay(mesh, first), b = GetWay(mesh, second);
  const double limit = tolerance * tolerance;
  // The cross product is twice the area. With tolerance 0.1 a triangle of base 1 and height 0.005
  // gives 0.005 < 0.01 and is small, though its edges may all be longer than 0.1. The sum a + b is
  // the third edge.
  return a.Cross(b).Length() < limit ||
         std::min({a.SquaredLength(), b.SquaredLength(), (a + b).SquaredLength()}) < limit;
}

void RemoveSmallFaces(krOpenMesh& mesh, double tolerance) {
  bool isChanged = false;
  for (size_t i = 0; i < mesh.n_faces(); ++i) {
    const Face face(static_cast<int>(i));
    if (mesh.status(face).deleted() || !IsSmall(mesh, face, tolerance)) continue;
    const Halfedge tip = FindBoundaryTip(mesh, face);
    // Without two edges on the border there is no corner to take off, and the triangle stays.
    if (!tip.is_valid()) continue;
    isChanged = true;
    if (CollapseEitherWay(mesh, tip)) continue;
    const bool isAlone = std::all_of(mesh.cfe_begin(face), mesh.cfe_end(face),
                                     [&](OpenMesh::EdgeHandle edge) { return mesh.is_boundary(edge); });
    // Only a triangle without neighbours is deleted here; one that still hangs on another by an
    // edge is left as it is.
    if (isAlone) mesh.delete_face(face);
  }
  if (isChanged) Tidy(mesh);
}

// Long and thinner than the tolerance, with a good part of its edges on the border.
bool IsSliver(const krOpenMesh& mesh, Face face, double tolerance) {
  double around = 0, onBorder = 0, longest = 0, area = 0;
  for (const Halfedge halfedge : mesh.fh_range(face)) {
    const Point way = GetWay(mesh, halfedge);
    const double length = way.Length();
    around += length;
    if (mesh.is_boundary(mesh.edge_handle(halfedge))) onBorder += length;
    longest = std::max(longest, length);
    // Twice the area, and the same for each pair of edges, so it doesn't matter that every round
    // overwrites it. Divided by the longest edge it gives the height on that edge.
    area = way.Cross(GetWay(mesh, mesh.next_halfedge_handle(halfedge))).Length();
  }
  const double height = longest > 0 ? area / longest : 0;
  // With tolerance 0.1, a triangle 10 long and 0.05 high passes both 10 > 1 and 0.05 < 0.1. It is
  // a sliver if a long edge lies on the border, while its short edge alone is too little.
  return onBorder > 0.3 * around && longest > 20 * height && height < tolerance;
}

void RemoveSlivers(krOpenMesh& mesh, double tolerance) {
  bool isChanged = false;
  for (size_t i = 0; i < mesh.n_faces(); ++i) {
    const Face face(static_cast<int>(i));
    if (mesh.status(face).deleted() || !IsSliver(mesh, face, tolerance)) continue;
    isChanged = true;
    const Halfedge tip = FindBoundaryTip(mesh, face);
    if (tip.is_valid() && mesh.is_collapse_ok(tip))
      mesh.collapse(tip);
    else
      mesh.delete_face(face);
  }
  if (isChanged) Tidy(mesh);
}

Point GetNormal(const krOpenMesh& mesh, Vertex vertex) {
  const auto& normal = mesh.normal(vertex);
  return Point(normal[0], normal[1], normal[2]).Normalized();
}

// The edges on the border, each as the half-edge that has a triangle.
struct Border {
  explicit Border(const krOpenMesh& mesh) : segmentOfEdge(mesh.n_edges()) {
    for (const auto edge : mesh.edges()) {
      if (!edge.is_boundary()) continue;
      // Edges inside keep 0, which is also the number of a real segment, so look up border edges
      // only. Each line added below has one segment, which makes its number the index in
      // halfedges.
      segmentOfEdge[static_cast<size_t>(edge.idx())] = halfedges.size();
      halfedges.push_back(edge.h0().is_boundary() ? edge.h1() : edge.h0());
      calculator.AddLine({GetPoint(mesh, mesh.from_vertex_handle(halfedges.back())),
                          GetPoint(mesh, mesh.to_vertex_handle(halfedges.back()))});
    }
    calculator.Init();
  }

  std::vector<Halfedge> halfedges;  // by segment
  std::vector<size_t> segmentOfEdge;
  cadcam::kr3dDistCalcPolyLineOpt calculator;
};

// What the other side of a seam has for a normal here; the vertex's own one where there is no other side.
Point GetNormalAcrossSeam(const krOpenMesh& mesh, const Border& border, Vertex vertex, double tolerance) {
  const Point own = GetNormal(mesh, vertex);
  cadcam::krSegmentSearch search;
  search.maxDistance = tolerance;
  for (const auto edge : mesh.ve_range(vertex)) {
    // The vertex's own border edges are at distance 0 and would always be found first.
    if (mesh.is_boundary(edge)) search.excluded.insert(border.segmentOfEdge[static_cast<size_t>(edge.idx())]);
  }
  const auto nearest = border.calculator.Calculate(GetPoint(mesh, vertex), search);
  if (nearest.segment == cadcam::kr3dDistCalcPolyLineOpt::kNoSegment) return own;
  const Halfedge halfedge = border.halfedges[nearest.segment];
  const auto& stored = mesh.normal(mesh.face_handle(halfedge));
  // More than 30 degrees between the triangle found and the vertex means a real edge, not a seam,
  // and that is to stay sharp. Likewise below, ends more than 45 degrees apart are not mixed.
  if (Point(stored[0], stored[1], stored[2]).Dot(own) <= std::sqrt(0.75)) return own;
  const Point start = GetNormal(mesh, mesh.from_vertex_handle(halfedge));
  const Point end = GetNormal(mesh, mesh.to_vertex_handle(halfedge));
  if (start.Dot(end) < std::sqrt(0.5)) return own;
  // A hit at t = 0.25 takes three quarters of the start's normal and one quarter of the end's.
  const Point normal = (start * (1 - nearest.t) + end * nearest.t).Normalized();
  return normal.Dot(own) < 0 ? -normal : normal;
}

}  // namespace

void CleanTriangles(krOpenMesh& mesh, double tolerance) {
  RemoveZeroNormalVertices(mesh);
  RemoveSmallFaces(mesh, tolerance);
  // Each removal can make new candidates, so it repeats until a round leaves the number of faces
  // as it was. Starting one above the count makes sure of a first round.
  for (size_t count = mesh.n_faces() + 1; mesh.n_faces() < count;) {
    count = mesh.n_faces();
    RemoveSlivers(mesh, tolerance);
    RemoveZeroNormalVertices(mesh);
    RemoveSmallFaces(mesh, tolerance);
  }
}

void FixBoundaryNormals(krOpenMesh& mesh, double tolerance) {
  const Border border(mesh);
  std::vector<std::pair<Vertex, Point>> normals;
  for (const auto vertex : mesh.vertices()) {
    // A vertex without edges counts as being on the border, too, but has no normal to mend.
    if (!vertex.is_boundary() || !vertex.halfedge().is_valid()) continue;
    const Point sum = GetNormal(mesh, vertex) + GetNormalAcrossSeam(mesh, border, vertex, tolerance);
    normals.emplace_back(vertex, sum.Normalized());
  }
  // Stored only now, so that each vertex was mixed with the old normals of the other side and the
  // order of the vertices doesn't matter.
  for (const auto& [vertex, normal] : normals) {
    mesh.set_normal(vertex, krOpenMesh::Normal(static_cast<float>(normal.x), static_cast<float>(normal.y),
                                               static_cast<float>(normal.z)));
  }
}

}  // namespace meshtools
