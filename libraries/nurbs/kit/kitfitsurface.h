// A surface through scattered points.
#pragma once

#include <span>

#include "nurbs/kit/kitsurface.h"

namespace kit {

// A bicubic surface that no point is farther from than the tolerance. It lies over the smallest rectangle
// around the points, as seen along their normals, and its parameters are lengths there; where it has no
// points it runs on smoothly. Normals may point to either side. InvalidInput for points that make no surface,
// NotWithinTolerance for those that can't all be seen from one side, and for finer shapes than 256 cells a
// side can follow.
KR_EXPORT Result<Surface> FitSurface(std::span<const Point> points, std::span<const Point> normals,
                                     double tolerance);

}  // namespace kit
