/*
 * Turns a triangle mesh with point indices into a half-edge mesh and leads its vertices back to
 * source points. CreateOpenMesh rounds and merges the points, adds them as vertices and then the
 * triangles one by one; AddTriangle gives one that doesn't fit copies of its vertices. Merging and
 * copying change the numbering, so GetSourcePoints looks vertices up by their rounded coordinates.
 */
#include "cadcam/mesh/kropenmesh.h"

#include <array>

#include "cadcam/mesh/krindextable.h"
#include "cadcam/mesh/krmeshconverter.h"
#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/mergemeshpoints.h"
#include "cadcam/mesh/pointbits.h"

namespace meshtools {

namespace {

using cadcam::krOpenMesh;
using Corners = std::array<OpenMesh::VertexHandle, 3>;

OpenMesh::Vec3f ToVector(const cadcam::krTPoint3d<float>& p) {
  return {p.x, p.y, p.z};
}

// Takes point and normal by value: AddTriangle passes those of the same mesh, whose arrays may
// move when a vertex is added.
OpenMesh::VertexHandle AddVertex(krOpenMesh& mesh, OpenMesh::Vec3f point, OpenMesh::Vec3f normal) {
  const OpenMesh::VertexHandle vertex = mesh.add_vertex(point);
  mesh.set_normal(vertex, normal);
  return vertex;
}

// Around a point several patches can meet. A triangle between two sides of one patch closes it there, unless
// others still lie between these sides: they would need another gap to go to.
bool HasRoomForOthers(const krOpenMesh& mesh, OpenMesh::HalfedgeHandle in, OpenMesh::HalfedgeHandle out) {
  if (!in.is_valid() || !out.is_valid() || mesh.next_halfedge_handle(in) == out) return true;
  // Turns around the corner from the out side, face by face, to the next border half-edge that
  // ends there. Only one other than in leads to a gap for the others.
  OpenMesh::HalfedgeHandle border = mesh.opposite_halfedge_handle(out);
  do {
    border = mesh.opposite_halfedge_handle(mesh.next_halfedge_handle(border));
  } while (!mesh.is_boundary(border));
  return border != in;
}

// OpenMesh refuses such triangles too, but not without a line on the standard error stream for each.
bool FitsNeighbours(const krOpenMesh& mesh, const Corners& corners) {
  std::array<OpenMesh::HalfedgeHandle, 3> sides;
  for (int i = 0; i < 3; ++i) {
    if (!mesh.is_boundary(corners[i])) return false;
    sides[i] = mesh.find_halfedge(corners[i], corners[(i + 1) % 3]);
    // The half-edge in this direction must be free: beside a triangle 0, 1, 2 another 1, 0, 3
    // fits, but 0, 1, 3 doesn't, as 0 to 1 is taken.
    if (sides[i].is_valid() && !mesh.is_boundary(sides[i])) return false;
  }
  return HasRoomForOthers(mesh, sides[0], sides[1]) && HasRoomForOthers(mesh, sides[1], sides[2]) &&
         HasRoomForOthers(mesh, sides[2], sides[0]);
}

void AddTriangle(krOpenMesh& mesh, Corners corners) {
  auto& [a, b, c] = corners;
  if (a == b || b == c || a == c) return;
  if (FitsNeighbours(mesh, corners) && mesh.add_face(a, b, c).is_valid()) return;
  // Replaces all three corners, even if a single edge is in the way: new vertices have no
  // neighbours to clash with.
  for (OpenMesh::VertexHandle& corner : corners) {
    corner = AddVertex(mesh, mesh.point(corner), mesh.normal(corner));
  }
  mesh.add_face(a, b, c);
}

}  // namespace

void CreateOpenMesh(krOpenMesh& target, const cadcam::krTMesh<double>& source) {
  cadcam::krTMesh<float> merged(source.GetUnits());
  // Rounds before merging, since points such as 1 and 1 + 1e-9 become equal only as floats.
  cadcam::krMeshConverter::DoubleToFloat(source, merged);
  cadcam::MergeMeshPoints(merged, 0.0f, {});
  const cadcam::krTMesh<float>& mesh = merged;

  const auto firstVertex = static_cast<int>(target.n_vertices());
  if (firstVertex == 0) {
    const size_t vertices = mesh.GetPoints().size(), faces = mesh.GetNumberOfTriangles();
    target.reserve(vertices, vertices + faces, faces);
  }
  for (const auto& point : mesh.GetPoints()) AddVertex(target, ToVector(point), {0, 0, 0});
  const auto& normals = mesh.GetNormals();
  for (const auto& triangle : mesh.GetTriangles()) {
    Corners corners;
    for (int i = 0; i < 3; ++i) {
      corners[i] = OpenMesh::VertexHandle(firstVertex + static_cast<int>(triangle.vertices[i]));
      if (!triangle.HasNormal(i)) continue;
      const size_t normal = triangle.cornerNormals[i];
      if (normal >= normals.size()) throw misc::krIdxRangeException<size_t>(normals.size() - 1, normal);
      // The last triangle to name a normal for a vertex wins. It is set before AddTriangle, whose
      // copies take it over.
      target.set_normal(corners[i], ToVector(normals[normal]));
    }
    AddTriangle(target, corners);
  }
}

// Of points that are rounded alike, those that no triangle has come last.
std::vector<uint32_t> GetSourcePoints(const krOpenMesh& mesh, const cadcam::krTMesh<double>& source) {
  const auto& sources = source.GetPoints();
  const auto round = [](const cadcam::krTPoint3d<double>& p) { return cadcam::krTPoint3d<float>(p); };
  cadcam::krIndexTable table(sources.size());
  const auto find = [&](const cadcam::krTPoint3d<float>& p, uint32_t number) {
    return table.FindOrInsert(cadcam::HashPoint(p), number,
                              [&](uint32_t i) { return cadcam::HaveEqualBits(round(sources[i]), p); });
  };
  std::vector<bool> isCorner(sources.size());
  for (const auto& triangle : source.GetTriangles()) {
    for (const uint32_t vertex : triangle.vertices) isCorner[vertex] = true;
  }
  // The first point entered for a rounded position stays, so corners go first: if the unused point
  // 4 and the corner 7 round alike, the vertex gets 7.
  for (const bool takesCorners : {true, false}) {
    for (uint32_t i = 0; i < sources.size(); ++i) {
      if (isCorner[i] == takesCorners) find(round(sources[i]), i);
    }
  }
  std::vector<uint32_t> numbers;
  numbers.reserve(mesh.n_vertices());
  for (const auto vertex : mesh.vertices()) {
    const auto& p = mesh.point(vertex);
    // The 0 is a mere filler, as each vertex finds its point if the mesh comes from this source.
    numbers.push_back(find({p[0], p[1], p[2]}, 0));
  }
  return numbers;
}

}  // namespace meshtools
