/*
 * Measures a point or a segment against a polyline by walking its segments one after the other and
 * keeping the nearest; krMinSquaredDistance supplies squared distances, and the roots are taken
 * here.
 */
#include "cadcam/measure/krdistcalcpolyline.h"

#include <algorithm>

namespace cadcam {

namespace {

double SegmentDistance(const kr2dLine<double>& a, const kr2dLine<double>& b) {
  return krMinSquaredDistance::CalculateLineToLine(a, b);
}
double SegmentDistance(const kr3dLine<double>& a, const kr3dLine<double>& b) {
  return krMinSquaredDistance::Calculate3dLineTo3dLine(a, b);
}

}  // namespace

template <class PolyLine>
auto krDistCalcPolyLine<PolyLine>::FindClosest(const Point& p) const -> Result {
  const std::vector<Point>& points = polyLine_->GetPoints();
  if (points.size() < 2) *polyLine_->GetLinesBegin();  // raises
  Result best{1e308, {}, 0, 0};
  for (size_t i = 0; i + 1 < points.size(); ++i) {
    Result found{0, {}, 0, i};
    found.distance =
        krMinSquaredDistance::detail_::PointToSegment(p, points[i], points[i + 1], found.t, found.closest);
    // Squares order like the distances themselves, so a single root after the loop is enough.
    if (found.distance < best.distance) best = found;
  }
  best.distance = std::sqrt(best.distance);
  return best;
}

template <class PolyLine>
double krDistCalcPolyLine<PolyLine>::GetPointDistance(const Point& p) const {
  return polyLine_->GetPoints().size() < 2 ? 1e308 : FindClosest(p).distance;
}

template <class PolyLine>
double krDistCalcPolyLine<PolyLine>::GetDistance(const Point& a, const Point& b) const {
  double best = 1e308;
  for (auto line = polyLine_->GetLinesBegin(); line != polyLine_->GetLinesEnd(); ++line) {
    const double squared = SegmentDistance(*line, {a, b});
    // The root is taken per segment so that without segments the 1e308 comes back as it is. The
    // maximum keeps a negative square from becoming NaN.
    best = std::min(best, std::sqrt(std::max(0.0, squared)));
  }
  return best;
}

// The member bodies live in this source, so a further polyline type needs a line here.
template class krDistCalcPolyLine<kr2dPolyLine<double>>;
template class krDistCalcPolyLine<kr3dPolyLine<double>>;

}  // namespace cadcam
