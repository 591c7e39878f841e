// Exchanges diagonals until triangles are as round as their corners allow.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "mathdef/krtpoint.h"

namespace lattix {

// The triangles run counter-clockwise and don't overlap. Edges that only one of them has stay. No corner of a
// neighbour lies inside a triangle's circle afterwards.
void ImproveTriangles(std::span<const cadcam::krTPoint2d<double>> points,
                      std::span<std::array<uint32_t, 3>> triangles);

}  // namespace lattix
