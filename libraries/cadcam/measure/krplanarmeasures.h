// Circles, areas and distances of points, polylines and contour elements.
#pragma once

#include <span>
#include <vector>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam {

// False for points exactly in line; the outputs are untouched then. Point is a 2D or 3D point.
template <class Point>
bool GetCircleThroughPoints(const Point& p1, const Point& p2, const Point& p3, Point& center,
                            double& radius) {
  // Differences and cross products keep the center of a flat arc as exact as its points.
  const Point u = p1 - p3, v = p2 - p3, w = v * u.SquaredLength() - u * v.SquaredLength();
  const auto normal = u.Cross(v);
  if (normal == decltype(normal)()) return false;
  if constexpr (std::is_same_v<Point, krTPoint2d<double>>) {
    center = p3 + Point(w.y, -w.x) / (2 * normal);
  } else {
    center = p3 + w.Cross(normal) / (2 * normal.SquaredLength());
  }
  radius = Distance(p1, center);
  return true;
}

// The area between an arc and its chord, positive where the arc turns left.
double GetSegmentArea(const kr2dArc<double>& arc);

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
