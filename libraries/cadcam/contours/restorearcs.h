// Gives contours their arcs back after they went through an operation on polygons.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"

namespace cadcam::kr2dContourUtils {

// Elements that follow each other along an arc of the reference contours become that piece of the arc; the
// first fitting arc counts. They start and end on it and leave it by no more than the tolerance with which it
// was made a polygon. All others, and a single chord, stay as they are. The contours consist of lines and
// arcs; arcs of contours among the references' elements are not found.
KR_EXPORT std::vector<kr2dContour<double>> RestoreArcs(const std::vector<kr2dContour<double>>& contours,
                                                       const std::vector<kr2dContour<double>>& references,
                                                       double tolerance);

}  // namespace cadcam::kr2dContourUtils
