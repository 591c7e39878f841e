// Circles, ellipses and their arcs as NURBS curves. The parameter runs from 0 to 1.
#pragma once

#include "nurbs/kit/kitcurve.h"

namespace kit {

// Where a conic lies: the unit vectors x and y are perpendicular, and angles run from x to y.
struct Frame {
  Point origin, x{1, 0, 0}, y{0, 1, 0};
};

// From one angle to the other, in degrees; backwards when the second one is smaller. More than a full turn
// counts as one, and then the curve ends exactly where it starts. InvalidInput for a radius that isn't
// positive and for two equal angles.
KR_EXPORT Result<Curve> MakeEllipticArc(const Frame& frame, double radiusX, double radiusY, double start,
                                        double end);
// The circular arc between two points of a plane of constant z. The bulge is the tangent of a quarter of its
// sweep: 1 for a half circle, positive when the arc runs counter-clockwise.
KR_EXPORT Curve MakeArcFromBulge(const Point& start, const Point& end, double bulge);
// A circular arc of cubic pieces with equal weights, off the true one by at most the tolerance.
KR_EXPORT Result<Curve> MakePolynomialArc(const Frame& frame, double radius, double start, double end,
                                          double tolerance);

}  // namespace kit
