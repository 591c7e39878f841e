// NURBS curves as lines, arcs and polylines.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr3dpolyline.h"
#include "nurbs/curves/krcurve.h"

namespace krCurveAproximator {

// The curve as it is seen from above; see krCurvEnt::GetContourData. Empty where it is a point. If it has to
// be closed, one that isn't, or that crosses itself, raises krKRShapeDepotException 20000, and a point 2190.
KR_EXPORT cadcam::kr2dContour<double> GetContour2d(const krCurve& curve, double tolerance, bool mustBeClosed);

// Raises 2070 for an empty curve and 2071 for a tolerance that isn't positive.
KR_EXPORT misc::krAutoPointer<cadcam::kr3dPolyLine<double>> GetPolyLine(const krCurve& curve,
                                                                        const double& tolerance);

}  // namespace krCurveAproximator
