// The cutting part of a speed shape.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/tools/krspeedshapetool.h"

namespace cadcam {

// The front is at x = 0 and the body behind it; it narrows along the arc radius. The offset makes it smaller.
krTMesh<double> CreateSpeedShapeMesh(const krSpeedShapeTool::Shape& shape, double offset,
                                     measures::krUnitsFactory::Units units);

}  // namespace cadcam
