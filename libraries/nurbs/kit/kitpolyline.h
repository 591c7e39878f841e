// Polylines that follow a NURBS curve.
#pragma once

#include "cadcam/geometry/kr2dpolyline.h"
#include "nurbs/kit/kitcurve.h"

namespace kit {

struct PolylinePoint {
  Point point;
  double t = 0;  // the curve's parameter there
};

// How far a curve without inner knots may be from its chord, by its control points.
KR_EXPORT double BoundDeviation(std::span<const cadcam::krControlPoint> span);

// No point of the curve is farther from the polyline than the tolerance. The polyline has the curve's ends
// and its knots. InvalidInput for a tolerance that isn't positive.
KR_EXPORT Result<std::vector<PolylinePoint>> MakePolyline(const Curve& curve, double tolerance);

// The polygon of a closed curve, without z; an open one is closed. The tolerance must be positive.
KR_EXPORT cadcam::kr2dPolyLine<double> MakePolygon(const Curve& loop, double tolerance);

}  // namespace kit
