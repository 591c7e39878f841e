/*
 * Cuts a part out of a line or an arc, given by two parameters or by two points, which are first
 * turned into parameters. The result is a new arc where the part is visibly bent, and a line
 * otherwise.
 */
#include "cadcam/measure/getsubgeometry.h"

#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krgeometryutils.h"
#include "mathdef/krangles.h"

namespace intersect {

using namespace cadcam;
using Point = krTPoint2d<double>;
using krGeometryEvaluator::GetPointFromParameter;

misc::krAutoPointer<kr2dGeometry<double>> GetSubGeometry(const kr2dGeometry<double>& geometry, double from,
                                                         double to) {
  const kr2dArc<double>* arc = krGeometryUtils::FindArc(geometry);
  const Point start = GetPointFromParameter(geometry, from), end = GetPointFromParameter(geometry, to);
  if (arc) {
    const double whole = arc->GetSweepAngle(), sweep = whole * (to - from);
    const Point middle = GetPointFromParameter(*arc, (from + to) / 2);
    // The cross product is twice the area of the triangle through start, middle and end. It is
    // also 0 for a full circle, where start and end coincide, so large sweeps are tested on their
    // own.
    if (std::abs(sweep) > 180 || std::abs((middle - start).Cross(middle - end)) > 1e-12) {
      double startAngle = arc->GetStartAngle() + whole * from;
      // A part from 0.75 of an arc that starts at 300 and sweeps 120 degrees would start at 390.
      mathdef::NormalizeAngle360(startAngle);
      return misc::MakeAutoPointer<kr2dArc<double>>(arc->GetCenter(), arc->GetRadius(), startAngle, sweep,
                                                    start, end, kr2dArc<double>::kPartSlack);
    }
  }
  return misc::MakeAutoPointer<kr2dLine<double>>(start, end);
}

misc::krAutoPointer<kr2dGeometry<double>> GetSubGeometry(const kr2dGeometry<double>& geometry,
                                                         const Point& from, const Point& to) {
  using krGeometryEvaluator::GetParameterFromPoint;
  return GetSubGeometry(geometry, GetParameterFromPoint(geometry, from), GetParameterFromPoint(geometry, to));
}

}  // namespace intersect
