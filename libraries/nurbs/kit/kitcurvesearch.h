// Places on a NURBS curve: where it crosses a plane, comes nearest to a point, or has a corner.
#pragma once

#include "nurbs/kit/kitcurve.h"

namespace kit {

// The parameters, in rising order, where the curve passes the plane through the point or touches it. A piece
// that lies in the plane has none inside.
KR_EXPORT std::vector<double> FindPlaneCrossings(const Curve& curve, const Point& planePoint,
                                                 const Point& normal);

struct CurveFoot {
  double t = 0;
  Point point;
};
// The point of the curve that is nearest to the given one.
KR_EXPORT CurveFoot FindClosestPoint(const Curve& curve, const Point& point);

// The stretches between places where the curve turns by more than the angle, in degrees.
KR_EXPORT std::vector<Interval> GetSmoothPieces(const Curve& curve, double maxAngle);

}  // namespace kit
