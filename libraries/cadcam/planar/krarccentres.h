// Which circles through two given points stay close to other points, segments and arcs.
//
// The centers of all circles through two points lie on one line. Each function returns the positions t on it
// whose circles meet a condition, as a set of intervals; see krparameterintervals.h. Tolerances must be
// positive.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2darc.h"

namespace cadcam::krContourArcFitterInternal {

struct krCentreLine {
  using Point = krTPoint2d<double>;

  // Equal points raise 2189.
  krCentreLine(const Point& first, const Point& second);
  Point GetCentre(double t) const { return middle + normal * t; }

  Point start;   // on every circle
  Point middle;  // between the two points
  Point normal;  // of unit length, to the left of the way from the first to the second point
};

// The radius is no larger than the limit.
std::vector<double> GetRadiusCentreInterval(const krCentreLine& centres, double maxRadius);
// The point lies within the tolerance of the circle.
std::vector<double> GetPointCentreInterval(const krCentreLine& centres, const krTPoint2d<double>& p,
                                           double tolerance);
// The segment reaches no deeper into the circle than the tolerance; its ends are not tested.
std::vector<double> GetSegmentCentreInterval(const krCentreLine& centres, const krTPoint2d<double>& a,
                                             const krTPoint2d<double>& b, double tolerance);
// The arc, taken as a whole circle, reaches out to the circle within the tolerance.
std::vector<double> GetOuterCircleCentreInterval(const krCentreLine& centres, const kr2dArc<double>& arc,
                                                 double tolerance);
// The arc, taken as a whole circle, stays inside the circle within the tolerance.
std::vector<double> GetInnerCircleCentreInterval(const krCentreLine& centres, const kr2dArc<double>& arc,
                                                 double tolerance);

}  // namespace cadcam::krContourArcFitterInternal
