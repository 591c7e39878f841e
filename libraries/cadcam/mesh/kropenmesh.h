// The half-edge mesh, for work that walks from triangle to triangle. It has float coordinates.
//
// This header only names it. Sources that look into such meshes include kropenmeshtraits.h, which is heavy.
#pragma once

#include <vector>

#include "cadcam/mesh/krtmesh.h"

namespace OpenMesh {
template <class Traits>
class TriMesh_ArrayKernelT;
}
struct MeshTraits;

namespace cadcam {
using krOpenMesh = OpenMesh::TriMesh_ArrayKernelT<MeshTraits>;
}

namespace meshtools {

// Appends the triangles of a mesh. Its equal points become one vertex, and triangles without three different
// vertices are dropped. A triangle that can't join its neighbours, because an edge has two already or they
// run the other way, gets vertices of its own. Corner normals become vertex normals; an index beyond them
// raises krIdxRangeException and leaves what was appended so far.
void CreateOpenMesh(cadcam::krOpenMesh& target, const cadcam::krTMesh<double>& source);
// The numbers of the points that the vertices of a half-edge mesh were rounded from. All of them must come
// from this source.
std::vector<uint32_t> GetSourcePoints(const cadcam::krOpenMesh& mesh, const cadcam::krTMesh<double>& source);

}  // namespace meshtools
