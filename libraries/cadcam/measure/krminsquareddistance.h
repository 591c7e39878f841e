// Squared distances of points and segments from planar curves and from segments in space, and where they are
// reached. Between two points it is SquaredDistance (mathdef/krtpoint.h).
//
// A parameter t says where on a curve the nearest point lies: from 0 at its start to 1 at its end, in
// proportion to the length. Of equally near elements or segments the first one counts.
#pragma once

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/kr3dpolyline.h"

namespace cadcam::krMinSquaredDistance {

using Point2d = krTPoint2d<double>;
using Point3d = krTPoint3d<double>;

namespace detail_ {

template <class Point>
double PointToSegment(const Point& p, const Point& a, const Point& b, double& t, Point& nearest) {
  const Point direction = b - a;
  const double along = direction.Dot(p - a), whole = direction.SquaredLength();
  if (along <= 0) {
    t = 0;
    nearest = a;
  } else if (along >= whole) {
    t = 1;
    nearest = b;
  } else {
    t = along / whole;
    nearest = a + direction * t;
  }
  return SquaredDistance(p, nearest);
}

}  // namespace detail_

// From p to the segment from a to b.
inline double PointToSegment2d(const Point2d& p, const Point2d& a, const Point2d& b, double& t,
                               Point2d& nearest) {
  return detail_::PointToSegment(p, a, b, t, nearest);
}
inline double PointToSegment3d(const Point3d& p, const Point3d& a, const Point3d& b, double& t,
                               Point3d& nearest) {
  return detail_::PointToSegment(p, a, b, t, nearest);
}

// Without saying where.
inline double PointToSegment2d(const Point2d& p, const Point2d& a, const Point2d& b) {
  double t;
  Point2d nearest;
  return PointToSegment2d(p, a, b, t, nearest);
}
inline double PointToSegment3d(const Point3d& p, const Point3d& a, const Point3d& b) {
  double t;
  Point3d nearest;
  return PointToSegment3d(p, a, b, t, nearest);
}

KR_EXPORT double CalculateToLine(const Point2d& p, const kr2dLine<double>& line);
KR_EXPORT double CalculateToLine(const Point2d& p, const kr2dLine<double>& line, double& t, Point2d& nearest);
KR_EXPORT double CalculateTo3dLine(const Point3d& p, const kr3dLine<double>& line);
KR_EXPORT double CalculateTo3dLine(const Point3d& p, const kr3dLine<double>& line, double& t,
                                   Point3d& nearest);
// A point as far from both ends of the arc counts as nearest to its end.
KR_EXPORT double CalculateToArc(const Point2d& p, const kr2dArc<double>& arc);
KR_EXPORT double CalculateToArc(const Point2d& p, const kr2dArc<double>& arc, double& t, Point2d& nearest);

// To a curve of any class; an empty contour or polyline raises.
KR_EXPORT double CalculateToGeometry(const Point2d& p, const kr2dGeometry<double>& geometry);
KR_EXPORT double CalculateToGeometry(const Point2d& p, const kr2dGeometry<double>& geometry, double& t,
                                     Point2d& nearest);
KR_EXPORT double CalculateToGeometry(const Point2d& p, const kr2dContour<double>& contour);
// Here t is the position within the nearest segment, which starts at the point with that number.
KR_EXPORT double CalculateToGeometry(const Point2d& p, const kr2dPolyLine<double>& polyline, size_t& segment,
                                     double& t, Point2d& nearest);
KR_EXPORT double CalculateToGeometry(const Point3d& p, const kr3dPolyLine<double>& polyline, size_t& segment,
                                     double& t, Point3d& nearest);

// Whether the point lies within the tolerance of the curve, or within 1e-12 of the point's own coordinates
// where that is more. A flat arc of a large radius allows for the rounding of its own points too.
KR_EXPORT bool IsPointOnGeometry(const kr2dGeometry<double>& geometry, const Point2d& p, double tolerance);

// Between two segments.
KR_EXPORT double CalculateLineToLine(const kr2dLine<double>& first, const kr2dLine<double>& second);
KR_EXPORT double Calculate3dLineTo3dLine(const kr3dLine<double>& first, const kr3dLine<double>& second);
KR_EXPORT double Calculate3dLineTo3dLine(const kr3dLine<double>& first, const kr3dLine<double>& second,
                                         Point3d& onFirst, Point3d& onSecond);

}  // namespace cadcam::krMinSquaredDistance
