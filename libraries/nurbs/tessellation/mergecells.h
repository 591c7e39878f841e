// Larger cells where a surface is flat.
#pragma once

#include "nurbs/tessellation/regioncutter.h"

namespace lattix {

// Lines that only a part of the surface needs, like those of a blade's nose, end where it does. Does nothing
// where that saves little. Cells still follow the surface, along either diagonal, and none has a whole loop
// inside.
void MergeCells(const kit::Surface& surface, const ParameterLoops& loops, const GridSettings& settings,
                SurfaceGrid& grid);

}  // namespace lattix
