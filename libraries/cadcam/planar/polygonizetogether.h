// Polylines of contours that partly run on top of each other.
#pragma once

#include <span>
#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam {

// For each list of contours what kr2dGeometryPolygonizer makes of it. But where arcs have a stretch in common
// their polylines have the same points there, each on its own arc: bit for bit where the circles are equal,
// else within a few thousandths of the tolerance. Circles up to one thousandth apart count as common.
std::vector<std::vector<kr2dPolyLine<double>>> PolygonizeTogether(
    std::span<const std::vector<kr2dContour<double>>* const> lists, double tolerance);

}  // namespace cadcam
