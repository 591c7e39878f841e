// A polyline in space with another number of points.
#pragma once

#include "cadcam/geometry/kr3dpolyline.h"

namespace cadcam {

// Puts so many points onto the polyline, the same length apart along it; the first and the last one are its
// ends. An empty polyline, or a count of 0, gives no points.
KR_EXPORT kr3dPolyLine<double> ResamplePolyLine(const kr3dPolyLine<double>& polyLine, size_t count);

}  // namespace cadcam
