// The direction of travel along planar curves.
#pragma once

#include "cadcam/geometry/kr2dgeometry.h"
#include "cadcam/geometry/kr2dline.h"
#include "mathdef/krtvector.h"

namespace cadcam {

template <class T>
struct kr2dGeometryTangentCalc;

// The parameter runs from 0 at the start of the curve to 1 at its end, in proportion to the length; others
// raise misc::krRangeException. Elements of contours that have no length are passed over. Polylines, also as
// elements, answer only at their ends. A point raises "Not implemented".
template <>
struct KR_EXPORT kr2dGeometryTangentCalc<double> {
  // As long as the line, the polyline's segment or the arc's radius.
  static mathdef::krTVector2<double> GetDirection(const kr2dGeometry<double>& geometry, double t);
  // A line of that length along the direction. It is the line or segment itself; on an arc it starts at the
  // point in the first half, and ends there in the second.
  static kr2dLine<double> GetTangentLine(const kr2dGeometry<double>& geometry, double t);
};

}  // namespace cadcam
