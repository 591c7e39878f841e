// Redraws a line or an arc between new end points.
#pragma once

#include "cadcam/geometry/kr2dgeometry.h"

namespace cadcam::kr2dGeometryUtils {

// A curve of the same shape that starts and ends exactly at the given points. An arc keeps its middle point;
// between equal points it becomes a full circle through that point and theirs. Other curves raise "Not
// implemented".
KR_EXPORT misc::krAutoPointer<kr2dGeometry<double>> Reconstruct(const kr2dGeometry<double>& geometry,
                                                                const krTPoint2d<double>& newStart,
                                                                const krTPoint2d<double>& newEnd);

}  // namespace cadcam::kr2dGeometryUtils
