// Offsets of triangle meshes in space.
#pragma once

#include "meshtools/indexedmesh.h"

namespace meshtools {

// How many chords an arc takes that leave it by no more than the tolerance.
int CountArcSteps(double radius, double angle, double tolerance);

// Each triangle moves along its normal. Arcs round the edges and parts of spheres round the corners join
// them; where the source is hollow they run backwards, through the rest, and can be left out.
IndexedMesh OffsetMesh(const IndexedMesh& source, double distance, double tolerance,
                       bool dropsHollows = false);

}  // namespace meshtools
