// Planar polylines with fewer points, whose sharp spikes stay.
#pragma once

#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::kr2dPolyLineCleaner {

// Every point that goes lies within the tolerance of the result. Above a tolerance of 1e-9 the others may
// move by as much. The ends of open polylines stay exactly where they are, and so do the spikes at whose tip
// the polyline turns left by more than 170 degrees. Fewer than four points stay unchanged; a closed polyline
// that lies within the tolerance of one point becomes that point.
KR_EXPORT void Clean(kr2dPolyLine<double>& polyline, double tolerance);

}  // namespace cadcam::kr2dPolyLineCleaner
