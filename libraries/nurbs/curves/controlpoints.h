// How the control points of callers and files become those of curves and surfaces.
#pragma once

#include "cadcam/geometry/krcontrolnet.h"

// A z of DBL_MAX stands for none, and a weight of -DBL_MAX for 1, in stored geometry only.
inline constexpr double kNoZ = std::numeric_limits<double>::max();

// The point with its weight inside the limits; its place stays. A weight below the lower limit doesn't count:
// the coordinates are taken as they are. A weight of nearly 0 raises krKRShapeDepotException 2081.
cadcam::krControlPoint LimitWeight(const cadcam::krControlPoint& point);
// Multiplies a point with its weight.
cadcam::krControlPoint Weigh(const cadcam::krTPoint3d<double>& point, double weight);
