// Makes contours end exactly where they start.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"

namespace cadcam::kr2dContourUtils {

// Ends up to 1e-6 apart meet in their middle, others are joined by a line. An empty contour raises 2229.
KR_EXPORT void CloseContour(kr2dContour<double>& contour);

}  // namespace cadcam::kr2dContourUtils
