/*
 * Gives a NURBS curve as a contour of lines and arcs or as a polyline, with a krCurvEnt made for
 * the one call.
 */
#include "nurbs/surfaces/krcurveaproximator.h"

#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "misc/krkrshapedepotexception.h"
#include "nurbs/surfaces/krcurvent.h"

namespace krCurveAproximator {

cadcam::kr2dContour<double> GetContour2d(const krCurve& curve, double tolerance, bool mustBeClosed) {
  const misc::krAutoPointer<cadcam::kr2dContour<double>> contour =
      krCurvEnt(curve.GetInt()).GetContourData(tolerance);
  cadcam::kr2dContour<double> result;
  if (contour) result = *contour;
  // The test for self-intersections runs only once the contour is known to be closed; both
  // failures raise the same code.
  if (mustBeClosed &&
      (!result.IsClosed() || cadcam::kr2dSelfIntersectionChecker::HasSelfIntersections(result))) {
    throw krKRShapeDepotException(20000);
  }
  return result;
}

misc::krAutoPointer<cadcam::kr3dPolyLine<double>> GetPolyLine(const krCurve& curve, const double& tolerance) {
  auto polyline = misc::MakeAutoPointer<cadcam::kr3dPolyLine<double>>();
  for (const kit::PolylinePoint& p : krCurvEnt(curve.GetInt()).GetPolyline(tolerance))
    polyline->AddPoint(p.point);
  return polyline;
}

}  // namespace krCurveAproximator
