// The mesh of convex bodies that are given by their planes.
#pragma once

#include <vector>

#include "cadcam/mesh/krtmesh.h"
#include "mathdef/krtplane.h"

namespace cadcam {

struct krBodyPlane {
  krTPlane<double> plane;  // the normal points out of the body
  bool isOpen = false;     // leaves a hole where the body meets the plane
};

// Each body lies within the reach around the origin. Corners closer than 1e-9 become one. The time grows with
// the square of the number of planes: 1,000 take some 0.2 s.
krTMesh<double> CreateConvexMesh(const std::vector<std::vector<krBodyPlane>>& bodies, double reach,
                                 measures::krUnitsFactory::Units units);

}  // namespace cadcam
