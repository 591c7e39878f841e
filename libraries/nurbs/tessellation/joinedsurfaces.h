// Triangles that follow several surfaces and pass from one to the next without gaps.
#pragma once

#include "nurbs/tessellation/tessellatesurface.h"

namespace lattix {

struct TrimmedSurface {
  kit::Surface surface;
  ParameterLoops loops;     // see TessellateSurface
  bool isReversed = false;  // the outer side is not that of Su x Sv
};

// One mesh for each surface. Borders that run along each other, at most one and a quarter of the tolerance
// apart, get the same points, equal to the last bit; so do the two sides of a seam. Surfaces for which
// TessellateSurface raises get no triangles; where that goes for all of them, this raises the same.
//
// Where bodies touch, each surface joins those of its own. Bodies have no points in common: they lie some
// 1e-9 beside where they were, each a little farther.
std::vector<SurfaceMesh> TessellateJoined(const std::vector<TrimmedSurface>& surfaces,
                                          const GridSettings& settings);

}  // namespace lattix
