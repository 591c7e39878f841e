/*
 * Refines a spatial polyline by laying a cubic between each pair of neighbouring points and adding
 * points of it at even parameter steps; the given points stay in the result.
 */
#include "cadcam/contours/kr3dpolylineinterpolator.h"

#include <algorithm>

namespace cadcam {

kr3dPolyLine<double> kr3dPolylineInterpolator(const kr3dPolyLine<double>& polyLine, int innerPoints) {
  using Point = krTPoint3d<double>;
  const std::vector<Point>& points = polyLine.GetPoints();
  kr3dPolyLine<double> result;
  if (points.empty()) return result;
  result.AddPoint(points.front());
  for (size_t i = 0; i + 1 < points.size(); ++i) {
    const Point &from = points[i], &to = points[i + 1];
    // At the ends of the polyline the end point stands in for the missing neighbour, so the
    // tangent there follows the segment.
    const Point &before = points[i == 0 ? 0 : i - 1], &after = points[std::min(i + 2, points.size() - 1)];
    const double length = Distance(from, to);
    // Segments that meet share the tangent direction at their common point, so the curve has no
    // kink there.
    const Point startTangent = length * (to - before).Normalized(),
                endTangent = length * (after - from).Normalized();
    // The cubic in t that has both points and tangents.
    const Point chord = to - from;
    const Point b = 3 * chord - 2 * startTangent - endTangent, c = startTangent + endTangent - 2 * chord;
    for (int k = 1; k <= innerPoints; ++k) {
      const double t = static_cast<double>(k) / (innerPoints + 1);
      result.AddPoint(from + t * (startTangent + t * (b + t * c)));
    }
    result.AddPoint(to);
  }
  return result;
}

}  // namespace cadcam
