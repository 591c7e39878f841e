// Which way round closed contours run.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::kr2dContourUtils {

KR_EXPORT bool IsClockwise(const kr2dGeometry<double>& closed);
// Reverse what runs the other way; open curves raise "Can't orient open contour.".
KR_EXPORT void Orient(kr2dContour<double>& contour, bool clockwise);
KR_EXPORT void Orient(kr2dPolyLine<double>& polyline, bool clockwise);

}  // namespace cadcam::kr2dContourUtils
