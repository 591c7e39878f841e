// The insert of an optic diamond tool.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/tools/kropticdiamondtool.h"

namespace cadcam {

// The cutting part reaches up to the height of the nose, the non-cutting part stands on it. Where only one of
// the two is asked for, the mesh is open between them. The offset makes the insert smaller.
krTMesh<double> CreateOpticDiamondMesh(const krOpticDiamondTool& tool, int parts, double offset,
                                       double tolerance);

}  // namespace cadcam
