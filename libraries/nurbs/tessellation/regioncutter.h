// Cuts a region of the parameter plane along the lines of a grid.
#pragma once

#include <cstdint>

#include "nurbs/kit/kitcurveonsurface.h"
#include "nurbs/tessellation/surfacegrid.h"

namespace lattix {

// Loops don't cross, neither themselves nor each other, but may touch. They have the region on their left and
// don't repeat their first point.
using ParameterLoops = std::vector<std::vector<kit::ParameterPoint>>;

struct CutRegion {
  std::vector<kit::ParameterPoint> vertices;
  // The region's border: the given points, moved onto lines next to them, and one wherever it passes a line.
  std::vector<std::vector<uint32_t>> loops;
  // One polygon after the other, counter-clockwise, each inside one cell of the grid. Neighbours have all
  // vertices of their common side. Polygon k ends before ends[k].
  std::vector<uint32_t> corners;
  std::vector<size_t> ends;
};

// The border alone.
ParameterLoops AddGridPoints(const ParameterLoops& loops, const SurfaceGrid& grid);
// The region lies inside the grid, and no loop inside a single cell.
CutRegion CutAlongGrid(const ParameterLoops& loops, const SurfaceGrid& grid);

}  // namespace lattix
