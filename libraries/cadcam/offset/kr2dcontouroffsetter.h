// Offsets planar contours of lines and arcs; the results consist of lines and arcs too.
//
// Corners grow round. What the offset leaves nothing of has no contour in the result. Arcs of the result
// don't turn back along an axis. A distance within 1e-12 of 0 gives copies of the input; numbers that are not
// finite raise.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::kr2dContourOffsetter {

// Offsets regions, whatever the directions of their contours: a positive distance moves the boundary away
// from the material, a negative one into it. Material is what an odd number of contours encloses; it lies on
// the left of the results. A point, or a contour of no length, is grown around or kept clear of. Open
// contours raise.
KR_EXPORT std::vector<kr2dContour<double>> Offset(const std::vector<kr2dContour<double>>& contours,
                                                  double distance);

// Offsets contours to the left of their direction of travel, or to the right by a negative distance. Open
// ones are taken too: the result goes around their ends by a half circle. Where contours come too near to
// others the result may have gaps and be open.
KR_EXPORT std::vector<kr2dContour<double>> OffsetVariant(const std::vector<kr2dContour<double>>& contours,
                                                         double distance);

// Closed polylines as regions.
KR_EXPORT std::vector<kr2dContour<double>> OffsetPolylines(const std::vector<kr2dPolyLine<double>>& polylines,
                                                           double distance);
// Polylines by their directions.
KR_EXPORT std::vector<kr2dContour<double>> OffsetPolylinesVariant(
    const std::vector<kr2dPolyLine<double>>& polylines, double distance);
// The same as polylines within the tolerance.
KR_EXPORT std::vector<kr2dPolyLine<double>> OffsetPolylinesToPolylines(
    const std::vector<kr2dPolyLine<double>>& polylines, double distance, double tolerance);

}  // namespace cadcam::kr2dContourOffsetter
