// The mesh of a tool part that is swept along a line.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/tools/krextrudedsoliddefinition.h"

namespace cadcam {

// Grows the solid on all sides by a positive offset and shrinks it by a negative one; outlines keep within
// the tolerance. Plane 0 sweeps along z, plane 1 along y and plane 2 along x. A solid lower than the shrink
// leaves two faces on one another at its middle.
KR_EXPORT misc::krAutoPointer<krTMesh<double>> CreateExtrudedSolidMesh(const krExtrudedSolidDefinition& solid,
                                                                       double offset, double tolerance,
                                                                       int plane);

}  // namespace cadcam
