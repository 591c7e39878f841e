/*
 * Cuts a polyline down to where normal · point is at least the offset and appends the remaining
 * pieces to the caller's list. The overloads for plane and space share one template, which follows
 * the height of successive points above the border and opens a new piece at each entry.
 */
#include "cadcam/contours/clippolyline.h"

#include <utility>

namespace cadcam {

namespace {

constexpr double kSamePoint = 1e-24;  // squared

template <class PolyLine>
void JoinLastToFirst(std::vector<PolyLine>& pieces) {
  // A closed polyline that starts inside is cut at its seam too; this rejoins the two pieces
  // there. A single piece stays as it is.
  if (pieces.size() < 2) return;
  PolyLine& last = pieces.back();
  if (!(SquaredDistance(pieces[0].GetStartPoint(), last.GetEndPoint()) <= kSamePoint)) return;
  for (const auto& point : pieces[0].GetPoints()) last.AddPoint(point);
  pieces.erase(pieces.begin());
}

template <class PolyLine, class Point>
void Clip(const PolyLine& polyline, const Point& normal, double offset, std::vector<PolyLine>& pieces) {
  std::vector<PolyLine> own;  // the polyline may be an element of the pieces
  const std::vector<Point>& points = polyline.GetPoints();
  double height = 0;  // of the previous point above the border
  for (size_t i = 0; i < points.size(); ++i) {
    const double previous = std::exchange(height, normal.Dot(points[i]) - offset);
    const bool isInside = height >= 0, wasInside = i > 0 && previous >= 0;
    if (isInside && !wasInside) own.emplace_back();
    if (i > 0 && isInside != wasInside) {
      // Heights 3 and -1 put the cut 3/4 of the way along. Just one of them is negative, so the
      // divisor isn't 0.
      own.back().AddPoint(points[i - 1] + (points[i] - points[i - 1]) * (previous / (previous - height)));
    }
    if (isInside) own.back().AddPoint(points[i]);
  }
  JoinLastToFirst(own);
  pieces.insert(pieces.end(), own.begin(), own.end());
}

}  // namespace

void ClipPolyLineByHalfPlane(const kr2dPolyLine<double>& polyline, const krTPoint2d<double>& normal,
                             double offset, std::vector<kr2dPolyLine<double>>& pieces) {
  Clip(polyline, normal, offset, pieces);
}
void ClipPolyLineByHalfPlane(const kr3dPolyLine<double>& polyline, const krTPoint3d<double>& normal,
                             double offset, std::vector<kr3dPolyLine<double>>& pieces) {
  Clip(polyline, normal, offset, pieces);
}

}  // namespace cadcam
