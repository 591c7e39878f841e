// The open borders of triangle meshes as closed lines in space.
#pragma once

#include <functional>

#include "cadcam/mesh/kropenmesh.h"
#include "cadcam/mesh/mergeboundarypolylines.h"

namespace cadcam {

// The half-edges along each border of a part of the mesh, on the side of its triangles; isBorder(half-edge)
// tells which these are.
KR_EXPORT std::vector<std::vector<uint32_t>> GetBorderHalfedges(
    const krOpenMesh& mesh, const std::function<bool(uint32_t)>& isBorder);
// The same for the whole mesh.
std::vector<std::vector<uint32_t>> GetBoundaryHalfedges(const krOpenMesh& mesh);
// The vertices along each border, with the triangles to their left seen from where the normals point. The
// first vertex is not repeated.
std::vector<std::vector<uint32_t>> GetBoundaryLoops(const krOpenMesh& mesh);

struct krOutlineOptions {
  // True: each border is an outline and doesn't repeat its first point. False: the borders of patches that
  // meet along a seam are merged, and outlines end with their first point.
  bool keepBorders = false;
  // Patches meet when they come as near as this. Corners below 105 degrees at edges shorter than this are
  // removed.
  double tolerance = 0;
  // Merges with this smaller tolerance first; 0 doesn't.
  double firstTolerance = 0;
  // Outlines have the triangles to their right. Without it borders have them to their left, and merged
  // outlines run either way.
  bool orient = false;
  // Outlines start as near as possible to the start of the border with the same number, unless merging has
  // changed how many there are.
  bool rotate = false;
};

std::vector<krPointList> GetHalfEdgeMeshBoundaryOutlines(const krOpenMesh& mesh,
                                                         const krOutlineOptions& options);
// Where borders are merged and no tolerance is given, it is a ten-thousandth of the diagonal of the mesh's
// box.
KR_EXPORT std::vector<krPointList> GetMeshBoundaryOutlines(const krTMesh<double>& mesh,
                                                           krOutlineOptions options);

}  // namespace cadcam
