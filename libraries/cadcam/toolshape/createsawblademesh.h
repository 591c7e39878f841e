// The blade of a chain saw.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/tools/krsawingtool.h"

namespace cadcam {

// The blade is flat in y and stands on its round end at z = 0. The extension makes it longer, the offset
// smaller on all sides. Sizes that give no blade raise.
krTMesh<double> CreateSawBladeMesh(const krChainSawTool::Blade& blade, double extension, double offset,
                                   double tolerance, measures::krUnitsFactory::Units units);

}  // namespace cadcam
