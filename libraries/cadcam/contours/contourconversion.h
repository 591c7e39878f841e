// Planar contours and polylines made from other curves of the same shape.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam {
namespace kr2dContourUtils {

// Copies of the lines, arcs and points of which the geometry consists; polylines become lines.
KR_EXPORT kr2dContour<double> Flatten(const kr2dGeometry<double>& geometry);
// Deep copies of the elements.
KR_EXPORT std::vector<kr2dContour<double>::Element> ExtractGeometries(const kr2dContour<double>& contour);
// One contour of lines for each polyline, also for an empty one.
inline std::vector<kr2dContour<double>> ToContours(const std::vector<kr2dPolyLine<double>>& polylines) {
  return {polylines.begin(), polylines.end()};
}

}  // namespace kr2dContourUtils

namespace kr2dPolyLineUtils {

// The sides of the box, clockwise from its lower left corner. The empty box gives an empty polyline, a box of
// a single point raises 2216.
KR_EXPORT kr2dPolyLine<double> CreateFromBoundingBox(const kr2dBoundingBox<double>& box);

}  // namespace kr2dPolyLineUtils
}  // namespace cadcam
