// Polylines as contours of lines.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::kr2dContourUtils {

// One contour for each polyline, also for an empty one.
inline std::vector<kr2dContour<double>> ToContours(const std::vector<kr2dPolyLine<double>>& polylines) {
  return {polylines.begin(), polylines.end()};
}

}  // namespace cadcam::kr2dContourUtils
