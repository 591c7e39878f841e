// Polylines in the parameter plane of a surface.
#pragma once

#include "nurbs/kit/kitsurface.h"

namespace kit {

using ParameterPoint = cadcam::krTPoint2d<double>;

// Follows a curve of the parameter plane: drawn on the surface, the polyline is nowhere farther from the
// curve than the tolerance, nor than a hundredth of the curve's size there. Its points lie inside the
// surface's domain, and none equals the one before. It has the ends of the curve, and those places where it
// may have a corner. A loop that is narrower than the tolerance is followed more closely.
// InvalidInput for a tolerance below 1e-7, and for a closed curve that has less than three different points.
KR_EXPORT Result<std::vector<ParameterPoint>> FollowCurveOnSurface(const Surface& surface, const Curve& curve,
                                                                   double tolerance);

}  // namespace kit
