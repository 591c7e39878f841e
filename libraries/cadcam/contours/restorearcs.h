// Gives contours of short lines the arcs back that they were made from.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"

namespace cadcam::kr2dContourUtils {

// Replaces each run of two or more elements that follow an arc of the references by a part of that arc. To
// follow is to end on the arc and to leave it by no more than the tolerance. The elements of the result join
// exactly. Elements must be lines and arcs; others raise "Not implemented", but in the references they are
// passed over.
KR_EXPORT std::vector<kr2dContour<double>> RestoreArcs(const std::vector<kr2dContour<double>>& contours,
                                                       const std::vector<kr2dContour<double>>& references,
                                                       double tolerance);

}  // namespace cadcam::kr2dContourUtils
