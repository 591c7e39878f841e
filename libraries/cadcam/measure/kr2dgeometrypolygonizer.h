// Turns planar curves into polylines.
//
// No chord leaves its arc by more than the tolerance. An arc too large for that, with more than 2^26 chords,
// raises; so does every arc when the tolerance is 0 or less.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam {

template <class T>
struct kr2dGeometryPolygonizer;

template <>
struct KR_EXPORT kr2dGeometryPolygonizer<double> {
  // Arcs keep their exact end points. What ends where it starts gives a closed polyline, and a contour of no
  // length its start point.
  static kr2dPolyLine<double> Polygonize(const kr2dGeometry<double>& geometry, double tolerance);

  // One polyline for each contour, except those that give a single point or none.
  static std::vector<kr2dPolyLine<double>> PolygonizeContours(
      const std::vector<kr2dContour<double>>& contours, double tolerance);
};

}  // namespace cadcam
