// Cuts polygons into triangles, one corner after the other.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "cadcam/geometry/kr2dpoint.h"

namespace cadcam {

// Appends the triangles of a polygon, counter-clockwise, as indices of points. The loop runs
// counter-clockwise and doesn't cross itself; it may run there and back along bridges to holes. False where
// it finds no way on, as it may in other loops.
bool ClipEars(std::span<const krTPoint2d<double>> points, const std::vector<uint32_t>& loop,
              std::vector<std::array<uint32_t, 3>>& triangles);

}  // namespace cadcam
