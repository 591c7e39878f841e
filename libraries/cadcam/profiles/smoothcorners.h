// Rounds the corners of polygons.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam {

// The closed polygon as a contour, with tangent arcs of one radius in place of the chosen corners, or of all
// of them when none is named. The radius 0 leaves all corners sharp. A chosen corner whose edges are parallel
// raises, as does a polyline that isn't closed.
kr2dContour<double> SmoothCorners(const kr2dPolyLine<double>& polygon, double radius,
                                  const std::vector<size_t>& corners = {});

}  // namespace cadcam
