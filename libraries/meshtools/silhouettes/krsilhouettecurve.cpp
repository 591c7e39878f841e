/*
 * Measures borders, cuts them into pieces and puts them in order. Cutting turns a closed loop so
 * that it begins at a corner, then copies out the stretch between each corner and the next.
 * Sorting and choosing a start both rest on the parameter t, found by taking a point to radius and
 * height about the axis and looking up its place on the contour.
 */
#include "meshtools/silhouettes/krsilhouettecurve.h"

#include <algorithm>
#include <numeric>
#include <set>

#include "mathdef/krangles.h"
#include "meshtools/silhouettes/findoutlinecorners.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;

double GetT(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour, const Point& point) {
  const auto place = space.ToCylindrical(point);
  return contour.GetTAtPoint(place.radius, place.height);
}

// A curve without points gives minus infinity, as the difference overflows, and so is sorted last.
double GetSpan(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
               const krSilhouetteCurve& curve) {
  double low = 1e308, high = -1e308;
  for (const Point& point : curve.points) {
    const double t = GetT(space, contour, point);
    low = std::min(low, t);
    high = std::max(high, t);
  }
  return high - low;
}

}  // namespace

double krSilhouetteCurve::GetLength() const {
  double length = 0;
  for (size_t i = 1; i < points.size(); ++i) length += Distance(points[i - 1], points[i]);
  return length;
}

// GetPiece(2, 5) has half-edges 2 to 4 and points 2 to 5, so neighbouring pieces share a point.
krSilhouetteCurve krSilhouetteCurve::GetPiece(size_t first, size_t last) const {
  return {{halfedges.begin() + first, halfedges.begin() + last},
          {points.begin() + first, points.begin() + last + 1}};
}

std::vector<krSilhouetteCurve> SplitClosedCurveAtCorners(const krSilhouetteCurve& loop) {
  const double length = loop.GetLength();
  std::set<size_t> corners;
  // The set merges what both passes find, sorted and without duplicates. For a length of 200 the
  // radii are 2 and 0.
  for (const double radius : {0.01 * length, 0.0}) {
    corners.merge(FindOutlineCorners(loop.points, 0.001 * length, radius, 15 * mathdef::kDegToRad));
  }
  if (corners.empty()) corners.insert(0);

  // Begins at the first corner, so that no piece reaches over the end.
  const size_t first = *corners.begin(), last = loop.halfedges.size();
  krSilhouetteCurve rotated = loop;
  std::ranges::rotate(rotated.halfedges, rotated.halfedges.begin() + first);
  // The closing point would end up as a duplicate in the middle, so it is taken off before the
  // turn and added anew.
  rotated.points.pop_back();
  std::ranges::rotate(rotated.points, rotated.points.begin() + first);
  rotated.points.push_back(rotated.points.front());
  std::vector<krSilhouetteCurve> pieces;
  for (auto corner = corners.begin(); corner != corners.end(); ++corner) {
    const auto next = std::next(corner);
    // With 10 half-edges and corners at 2 and 7, the pieces run from 0 to 5 and from 5 to 10.
    pieces.push_back(rotated.GetPiece(*corner - first, next == corners.end() ? last : *next - first));
  }
  return pieces;
}

void SortCurvesByContourSpan(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                             std::vector<krSilhouetteCurve>& curves) {
  std::vector<double> spans;
  for (const krSilhouetteCurve& curve : curves) spans.push_back(GetSpan(space, contour, curve));
  std::vector<size_t> order(curves.size());
  std::iota(order.begin(), order.end(), 0);
  // Sorts numbers instead of curves, so that each span is computed once; equal spans keep their
  // order.
  std::ranges::stable_sort(order, std::greater(), [&](size_t i) { return spans[i]; });
  std::vector<krSilhouetteCurve> sorted;
  for (const size_t i : order) sorted.push_back(std::move(curves[i]));
  curves = std::move(sorted);
}

void StartClosedPolylineAtLowestT(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                                  std::vector<Point>& points) {
  if (points.empty()) return;
  if (points.size() > 1 && points.front() == points.back()) points.pop_back();
  std::ranges::rotate(points, std::ranges::min_element(points, {}, [&](const Point& point) {
                        return GetT(space, contour, point);
                      }));
  points.push_back(Point(points.front()));
}

}  // namespace RotConfSpace
