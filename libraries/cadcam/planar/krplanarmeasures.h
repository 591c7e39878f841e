// Circles, areas and distances of points, polylines and contour elements.
#pragma once

#include <span>
#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam {

// False for points exactly in line; the outputs are untouched then. Point is a 2D or 3D point.
template <class Point>
bool GetCircleThroughPoints(const Point& p1, const Point& p2, const Point& p3, Point& center,
                            double& radius) {
  const Point u = p1 - p3, v = p3 - p2, toSecond = p2 - p1;
  const double uu = u.SquaredLength(), vv = v.SquaredLength(), uv = u.Dot(v);
  const double denominator = -2 * (uu * vv - uv * uv);
  if (denominator == 0) return false;
  const double w1 = toSecond.Dot(u) * vv / denominator, w2 = toSecond.Dot(v) * uu / denominator;
  center = w1 * p1 + w2 * p2 + (1 - w1 - w2) * p3;
  radius = Distance(p1, center);
  return true;
}

// The area that a closed run of lines and arcs encloses, positive when it lies on their left. Other elements
// raise "Not implemented".
KR_EXPORT double GetContourSignedArea(std::span<const kr2dContour<double>::Element> elements);

// Appends the position, 0 to 1 between a and b, of each point of the polyline that lies on the segment. No
// order, no check for repeats.
KR_EXPORT void GetPointParametersOnSegment(const krTPoint2d<double>& a, const krTPoint2d<double>& b,
                                           const kr2dPolyLine<double>& polyline,
                                           std::vector<double>& parameters);

// The largest distance between a point of the first and a point of the second polyline; 0 when one is empty.
KR_EXPORT double GetMaxPointDistance(const kr2dPolyLine<double>& first, const kr2dPolyLine<double>& second);

}  // namespace cadcam
