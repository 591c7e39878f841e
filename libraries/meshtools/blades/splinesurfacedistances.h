// Measures spline surfaces along the lines of their entries.
#pragma once

#include "meshtools/blades/krabstractspline.h"

namespace meshtools {

struct krSplineSurfaceDistanceMap {
  std::vector<double> uValues, vValues;        // the surface's entries
  std::vector<std::vector<double>> distances;  // for each u, how long the surface is from v = 0 to each v
};
KR_EXPORT krSplineSurfaceDistanceMap DetermineSplineSurfaceDistances(const krAbstractSpline& spline);

// The two ends of a blade: the u of the point that lies farthest from the one at u = 0, and, where the
// surface is closed, the u that lies farthest from that point again; else 0.
struct krStartHalfTable {
  std::vector<double> vValues, startValues, halfValues;
};
KR_EXPORT krStartHalfTable DetermineStartAndHalfU(const krAbstractSpline& spline);

}  // namespace meshtools
