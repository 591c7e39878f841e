// NURBS curves through given points.
#pragma once

#include "nurbs/kit/kitcurve.h"

namespace kit {

// Parameters for a curve through points: from 0 to 1, in proportion to the distances.
KR_EXPORT std::vector<double> GetChordParameters(std::span<const Point> points);

// A clamped curve with equal weights that passes each point at its parameter. InvalidInput for a degree that
// points and parameters don't allow, and for parameters that don't rise. Takes time in proportion to the
// number of points.
KR_EXPORT Result<Curve> Interpolate(std::span<const Point> points, std::span<const double> parameters,
                                    int degree);
// The same for points with weights: the curve has the weight of each point there, too.
KR_EXPORT Result<Curve> Interpolate(std::span<const cadcam::krControlPoint> points,
                                    std::span<const double> parameters, int degree);
// With parameters of its own. Points that repeat the one before them are passed once.
KR_EXPORT Result<Curve> Interpolate(std::span<const Point> points, int degree);

// A cubic curve that passes each point at its parameter with the given derivative. InvalidInput as above.
KR_EXPORT Result<Curve> InterpolateWithDerivatives(std::span<const Point> points,
                                                   std::span<const double> parameters,
                                                   std::span<const Point> derivatives);
// The derivatives for such a curve that bends evenly, from those at its ends.
KR_EXPORT std::vector<Point> SpreadEndDerivatives(std::span<const Point> points,
                                                  std::span<const double> parameters, const Point& start,
                                                  const Point& end);

}  // namespace kit
