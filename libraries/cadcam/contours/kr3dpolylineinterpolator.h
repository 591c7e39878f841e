// A smooth, denser polyline through the points of another.
#pragma once

#include "cadcam/geometry/kr3dpolyline.h"

namespace cadcam {

// Puts so many points into each segment, on a cubic curve whose tangents follow the neighbouring points.
// Points that lie within 1e-12 of the one before are left out. Two equal points at the start or end, and a
// path that steps back to the point before, have no tangent: they raise 2189.
KR_EXPORT kr3dPolyLine<double> kr3dPolylineInterpolator(const kr3dPolyLine<double>& polyLine,
                                                        int innerPoints);

}  // namespace cadcam
