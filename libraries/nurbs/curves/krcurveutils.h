// What hosts ask about single NURBS curves.
#pragma once

#include <functional>

#include "nurbs/curves/krcurvarray.h"

namespace krCurveUtils {

using Point = cadcam::krTPoint3d<double>;

// Gives the nearest point of the curve and its parameter, as exactly as rounding allows whatever the
// tolerance. False for a point that isn't finite.
KR_EXPORT bool ClosestPointToCurve(const krCurve& curve, const Point& point, double tolerance, Point& closest,
                                   double& parameter);

// Appends the pieces between the places where the curve passes the plane, in their order; the whole curve
// when it doesn't. A zero normal raises 2189.
KR_EXPORT void CutCurveWithPlane(const krCurve& curve, const Point& planePoint, const Point& planeNormal,
                                 krCurvArray& pieces);

// Whether two control points that follow each other lie within the tolerance.
KR_EXPORT bool HasDuplicatedControlPoints(const krCurve& curve, double tolerance);

// A curve through all points. False, with the result as it was, for fewer points than the degree needs.
KR_EXPORT bool Interpolate(const std::vector<Point>& points, short degree,
                           misc::krAutoPointer<krCurve>& result);

// The same at given parameters, which rise.
KR_EXPORT bool Interpolate(const std::vector<Point>& points, const std::vector<double>& parameters,
                           short degree, misc::krAutoPointer<krCurve>& result);
// The same with cubic pieces and the curve's derivative at each point; the parameter runs from 0 to 1, in
// proportion to the distances between the points. False also for repeated points.
KR_EXPORT bool InterpolateWithDerivatives(const std::vector<Point>& points,
                                          const std::vector<Point>& derivatives,
                                          misc::krAutoPointer<krCurve>& result);
// A cubic curve through all points that starts and ends in the given directions.
KR_EXPORT bool InterpolateWithTangents(const std::vector<Point>& points, const Point& start, const Point& end,
                                       misc::krAutoPointer<krCurve>& result);

// Takes out knots, at most as many as the limit, that the curve can do without: none of its points moves
// farther than the tolerance. Whether there were any.
KR_EXPORT bool RemoveKnots(krCurve& curve, double tolerance, size_t limit = SIZE_MAX);

// What a curve was fitted to: a point and its parameter for each control point, and all places between them.
struct SampledPath {
  std::vector<Point> points;
  std::vector<double> parameters;
  std::function<Point(double parameter)> evaluate;
};
// The parameters, up to three between two points of the path, at which the curve is farther from it than the
// tolerance. Steps of the path that are no longer than that don't count. Another number of points than that
// of control points raises "Invalid number of points inside the original path!".
KR_EXPORT std::vector<double> FindDeviations(const krCurve& curve, const SampledPath& path, double tolerance);

}  // namespace krCurveUtils
