// Points of a polyline in space, addressed by a parameter: the number of the point before plus the fraction
// of the way to the next. Values below 0 stand for the first point, values beyond the last point for that
// one.
#pragma once

#include <utility>

#include "cadcam/geometry/kr3dpolyline.h"

namespace cadcam::kr3dPolyLineUtils {

using PolyLine = kr3dPolyLine<double>;
using Point = krTPoint3d<double>;

// An empty polyline raises 2230.
KR_EXPORT Point GetPointAtParameter(const PolyLine& polyline, double t);
// The length from the first point to the one at t.
KR_EXPORT double GetLengthAtParameter(const PolyLine& polyline, double t);
// The other way round. Lengths beyond the polyline's own give its last point.
KR_EXPORT double GetParameterAtLength(const PolyLine& polyline, double length);
// The parameter of the point nearest to another; the first of equal ones, and 0 for fewer than two points.
KR_EXPORT double GetClosestParameter(const PolyLine& polyline, const Point& point);

// Inserts before the position, unless a neighbour there lies within 1e-12. Returns the position of the point.
KR_EXPORT PolyLine::Iterator InsertPoint(PolyLine& polyline, PolyLine::Iterator position, const Point& point);
// Makes a closed polyline start at t, where a point is inserted if there is none. An open one raises.
KR_EXPORT void SetBeginAtParameter(double t, PolyLine& polyline);
// Both parts have the point at t, but one is empty when t lies at or before the start, or beyond the end.
KR_EXPORT std::pair<PolyLine, PolyLine> SplitAtParameter(const PolyLine& polyline, double t);

}  // namespace cadcam::kr3dPolyLineUtils
