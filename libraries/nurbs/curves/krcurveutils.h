// What hosts ask about single NURBS curves.
#pragma once

#include "nurbs/curves/krcurvarray.h"

namespace krCurveUtils {

using Point = cadcam::krTPoint3d<double>;

// Gives the nearest point of the curve and its parameter. False for a point that isn't finite.
KR_EXPORT bool ClosestPointToCurve(const krCurve& curve, const Point& point, Point& closest,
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

}  // namespace krCurveUtils
