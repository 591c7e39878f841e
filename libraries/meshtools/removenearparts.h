// Clips offsets of triangle meshes.
#pragma once

#include "meshtools/indexedmesh.h"

namespace meshtools {

// Takes out what lies nearer to the source than the distance, by more than the tolerance. The mesh is to be
// an offset that keeps the distance within half the tolerance wherever it doesn't run through itself. Parts
// that met there end within the tolerance of each other and stay apart. Returns whether anything was taken
// out.
bool RemoveNearParts(IndexedMesh& mesh, const IndexedMesh& source, double distance, double tolerance);

}  // namespace meshtools
