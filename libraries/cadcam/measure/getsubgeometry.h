// Parts of lines and arcs. Other curves raise "Not implemented".
#pragma once

#include "cadcam/geometry/kr2dgeometry.h"

namespace intersect {

// The part from one parameter to another, each from 0 at the start of the curve to 1 at its end; it runs
// backwards when the second is smaller. A part of an arc that is straight but for rounding becomes a line.
KR_EXPORT misc::krAutoPointer<cadcam::kr2dGeometry<double>> GetSubGeometry(
    const cadcam::kr2dGeometry<double>& geometry, double from, double to);
// The part between two points of the curve. Points elsewhere raise.
KR_EXPORT misc::krAutoPointer<cadcam::kr2dGeometry<double>> GetSubGeometry(
    const cadcam::kr2dGeometry<double>& geometry, const cadcam::krTPoint2d<double>& from,
    const cadcam::krTPoint2d<double>& to);

}  // namespace intersect
