// The mesh of a tool part that is swept along a line.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/toolparts/krextrudedsoliddefinition.h"

namespace cadcam {

// Each contour gives a body of its own, also inside another one: none is a hole. A positive offset grows the
// solid on all sides and a negative one shrinks it; outlines keep within the tolerance. Plane 0 sweeps along
// z, plane 1 along y and plane 2 along x. A solid lower than the shrink leaves two faces on one another at
// its middle.
KR_EXPORT misc::krAutoPointer<krTMesh<double>> CreateExtrudedSolidMesh(const krExtrudedSolidDefinition& solid,
                                                                       double offset, double tolerance,
                                                                       int plane);

}  // namespace cadcam
