// Turns sets of contours into polylines that don't cross.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::krPolygonizer {

// One polyline for each contour, within the tolerance of it, without those that have no extent. Where chords
// cross that come from arcs beside each other, corners move by up to an eighth of the tolerance, and the
// loops may be others; those thinner than a thousandth of the tolerance go then. Polylines of contours that
// cross each other cross too, if contours may intersect; otherwise they are cut into loops that don't. To
// reduce is to leave out points on straight ways. Raises where the crossings can't be resolved.
KR_EXPORT std::vector<kr2dPolyLine<double>> PolygonizeIntersectionFree(
    const std::vector<kr2dContour<double>>& contours, double tolerance, bool reducePoints,
    bool contoursMayIntersect);

}  // namespace cadcam::krPolygonizer
