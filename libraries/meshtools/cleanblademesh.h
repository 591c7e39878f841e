// Frees half-edge meshes from triangles that spoil normals and cuts.
#pragma once

#include "cadcam/mesh/kropenmesh.h"

namespace meshtools {

// Collapses vertices without a normal, and at the border triangles that are smaller than the tolerance or
// long and thinner than it. Those that can't be collapsed are removed.
KR_EXPORT void CleanTriangles(cadcam::krOpenMesh& mesh, double tolerance);

// Brings the vertex normals on both sides of a seam nearer to each other, where patches that face the same
// way lie beside each other within the tolerance. Every vertex has a normal.
KR_EXPORT void FixBoundaryNormals(cadcam::krOpenMesh& mesh, double tolerance);

}  // namespace meshtools
