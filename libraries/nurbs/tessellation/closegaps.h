// Mends meshes that were put together from those of several surfaces.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "mathdef/krtpoint.h"

namespace lattix {

using Triangles = std::vector<std::array<uint32_t, 3>>;

// Edges with an odd number of triangles form rings: those that are nowhere wider than a gap are filled. Where
// triangles lie on top of each other within the tolerance, they vanish. The triangles of surface k end before
// ends[k]: one that no other surface touches keeps its border.
void CloseGaps(std::span<const cadcam::krTPoint3d<double>> points, std::span<const size_t> ends, double gap,
               double tolerance, Triangles& triangles);

// Triangles whose corners lie on a line can't stay in a mesh, but without them it would have a gap: the
// neighbour at the longest edge is cut in two at the corner between.
void DissolveFlatTriangles(std::span<const cadcam::krTPoint3d<double>> points, Triangles& triangles);

}  // namespace lattix
