/*
 * Checks that the links between faces, half-edges and vertices of a mesh agree, and raises at the
 * first contradiction. It goes from faces to half-edges to vertices, and the order matters: the
 * half-edge check needs to know what the faces reach, and the walk round the vertices relies on
 * links that were checked before. The mesh itself isn't changed.
 */
#include "meshtools/checkmesh.h"

#include <string>

#include "cadcam/mesh/kropenmeshtraits.h"

namespace meshtools {
namespace {

using cadcam::krOpenMesh;
using Halfedge = OpenMesh::HalfedgeHandle;
using Vertex = OpenMesh::VertexHandle;

void Require(bool isRight, const std::wstring& mistake) {
  if (!isRight) throw misc::krException(0, L"CheckMesh: " + mistake);
}

// Tells which half-edges the faces lead to.
std::vector<bool> CheckFaces(const krOpenMesh& mesh) {
  std::vector<bool> isReached(mesh.n_halfedges());
  for (const OpenMesh::FaceHandle face : mesh.faces()) {
    const Halfedge first = mesh.halfedge_handle(face);
    Halfedge side = first;
    for (int i = 0; i < 3; ++i) {
      Require(!mesh.status(mesh.edge_handle(side)).deleted(), L"non-deleted face has a deleted half-edge");
      Require(mesh.face_handle(side) == face, L"half-edge of a face doesn't refer back to face");
      isReached[static_cast<size_t>(side.idx())] = true;
      side = mesh.next_halfedge_handle(side);
      // The walk must be back at its start after the third step, and not sooner.
      Require((side == first) == (i == 2), L"face hasn't three edges");
    }
  }
  return isReached;
}

void CheckHalfedge(const krOpenMesh& mesh, Halfedge side, bool isReached) {
  const Halfedge next = mesh.next_halfedge_handle(side);
  Require(next != side, L"loop has only a single half-edge");
  Require(mesh.next_halfedge_handle(next) != side, L"loop has only two half-edges");
  Require(!mesh.status(mesh.edge_handle(next)).deleted(),
          L"deleted half-edge referred from non-deleted half-edge");
  Require(mesh.prev_halfedge_handle(next) == side, L"previous and next half-edge not consistent");
  // A half-edge that names a face, but wasn't met on the walk round that face, belongs to a second
  // loop.
  Require(isReached || mesh.is_boundary(side), L"more than one half-edge loop referring to the same face");
  const auto isThere = [&](Vertex vertex) {
    return mesh.is_valid_handle(vertex) && !mesh.status(vertex).deleted();
  };
  const std::wstring name = L"half-edge[" + std::to_wstring(side.idx()) + L"]";
  Require(isThere(mesh.from_vertex_handle(side)), name + L" has invalid from_vertex");
  Require(isThere(mesh.to_vertex_handle(side)), name + L" has invalid to_vertex");
}

void CheckVertices(const krOpenMesh& mesh) {
  // For each vertex the last one it was seen from, so nothing needs clearing between vertices. If
  // vertex 5 finds a 5 already stored at its neighbour 2, a second edge joins the two.
  std::vector<Vertex> lastSeen(mesh.n_vertices());
  for (const Vertex vertex : mesh.vertices()) {
    if (mesh.is_isolated(vertex)) continue;
    const Halfedge first = mesh.halfedge_handle(vertex);
    Halfedge out = first;
    do {
      Require(mesh.from_vertex_handle(out) == vertex,
              L"opposite of next half-edge doesn't point to same vertex");
      Vertex& seenFrom = lastSeen[static_cast<size_t>(mesh.to_vertex_handle(out).idx())];
      Require(seenFrom != vertex, L"more than one edge between two vertices");
      seenFrom = vertex;
      // Turns to the next outgoing half-edge. A turn that misses its start can't go on for ever,
      // as it meets a neighbour twice and raises.
      out = mesh.next_halfedge_handle(mesh.opposite_halfedge_handle(out));
    } while (out != first);
  }
}

}  // namespace

void CheckMesh(const krOpenMesh& mesh) {
  const std::vector<bool> isReached = CheckFaces(mesh);
  for (const Halfedge side : mesh.halfedges())
    CheckHalfedge(mesh, side, isReached[static_cast<size_t>(side.idx())]);
  CheckVertices(mesh);
}

}  // namespace meshtools
