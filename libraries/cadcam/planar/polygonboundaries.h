// The boundaries of the region that a set of rings fills under a fill rule.
#pragma once

#include <vector>

#include "cadcam/planar/kr2dpolygonsimplify.h"

namespace cadcam::kr2dPolygonSimplify::detail {

using Ring = std::vector<krTPoint2d<double>>;

// Rings end with their first point, here and in the result, and may cross, touch, overlap and repeat in any
// way. Points are first rounded to 1 / 2^25 of the largest coordinate; only crossings lie between the grid
// points. The result keeps the filled side on its left: outer boundaries run counter-clockwise, holes
// clockwise. An unknown rule raises.
std::vector<Ring> TraceBoundaries(const std::vector<Ring>& rings, FillRule rule);

}  // namespace cadcam::kr2dPolygonSimplify::detail
