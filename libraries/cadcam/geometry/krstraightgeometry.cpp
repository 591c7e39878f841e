/*
 * Holds the point list logic shared by planar and spatial polylines, and the error of their line
 * iterator. Two notions of equality work together: points are merged by a small distance when
 * added, but a polyline counts as closed only when its first and last points are exactly equal.
 * Close bridges the two by replacing a nearly equal end with a copy of the start, and CycleTo
 * relies on that copy being there.
 */
#include "cadcam/geometry/krstraightgeometry.h"

#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/kr3dline.h"

namespace cadcam {
namespace {

template <class Point>
constexpr bool kIsPlanar =
    std::is_same_v<Point, krTPoint2d<double>> || std::is_same_v<Point, krTPoint2d<float>>;

// Points whose squared distance is no larger are one point.
template <class Point>
constexpr auto kSquaredMergeDistance =
    decltype(Point::x)(std::is_same_v<Point, krTPoint3d<float>> ? 1e-12 : 1e-24);

// Comparing squares saves the root: 1e-24 stands for a distance of 1e-12. A NaN coordinate makes
// the comparison false, so such a point is never merged.
template <class Point>
bool Coincide(const Point& a, const Point& b) {
  return SquaredDistance(a, b) <= kSquaredMergeDistance<Point>;
}

}  // namespace

template <class Point, class Line>
void krLineContainerConstIteratorConvertor<Point, Line>::ThrowBadPosition() {
  const misc::krstring dimension = kIsPlanar<Point> ? L"2d" : L"3d";
  const misc::krstring type = std::is_same_v<decltype(Point::x), float> ? L"<float>" : L"<double>";
  throw misc::krException(0, L"cadcam::krLineContainerConstIteratorConvertor<struct cadcam::krTPoint" +
                                 dimension + type + L",class cadcam::kr" + dimension + L"Line" + type +
                                 L" >::operator *: Dereference of bad pointer");
}

template <class Geometry, class Line>
krPolyLineBase<Geometry, Line>::krPolyLineBase(const std::vector<Point>& points) {
  // Room for the largest possible count; AddPoint may keep fewer.
  points_.reserve(points.size());
  for (const Point& point : points) AddPoint(point);
}

template <class Geometry, class Line>
void krPolyLineBase<Geometry, Line>::AddPoint(const Point& point) {
  // The distance is measured to the last point kept, so tiny steps add up: of x = 0, 0.6e-12 and
  // 1.2e-12 in double, the second is dropped and the third is kept.
  if (points_.empty() || !Coincide(points_.back(), point)) points_.push_back(point);
}

template <class Geometry, class Line>
bool krPolyLineBase<Geometry, Line>::IsClosed() const {
  if (points_.empty()) throw krcadcamException(2190);
  // A single point is therefore closed.
  return points_.front() == points_.back();
}

template <class Geometry, class Line>
void krPolyLineBase<Geometry, Line>::Close() {
  if (points_.size() < 2) throw krcadcamException(2216);
  if (IsClosed()) return;
  // Reached only when the ends differ, if perhaps by very little. In (0,0) (1,0) (1,1) (0,1e-13)
  // the last point is dropped before (0,0) is appended, which avoids a tiny closing segment.
  while (Coincide(points_.front(), points_.back())) {
    points_.pop_back();
    // Without this check the start would be compared with itself and dropped too. The points
    // removed so far are not put back when this raises.
    if (points_.size() < 2) throw krcadcamException(2216);
  }
  points_.push_back(Point(points_.front()));
}

template <class Geometry, class Line>
auto krPolyLineBase<Geometry, Line>::GetBoundingBox() const -> Box {
  Box box;
  // With no points the box stays as it was constructed.
  for (const Point& point : points_) box.Extend(point);
  return box;
}

template <class Geometry, class Line>
auto krPolyLineBase<Geometry, Line>::GetStartPoint() const -> Point {
  if (points_.empty()) throw krcadcamException(2230);
  return points_.front();
}

template <class Geometry, class Line>
auto krPolyLineBase<Geometry, Line>::GetEndPoint() const -> Point {
  if (points_.empty()) throw krcadcamException(2230);
  return points_.back();
}

template <class Geometry, class Line>
auto krPolyLineBase<Geometry, Line>::GetLength() const -> T {
  T length = 0;
  // Starting at 1 gives 0 for an empty polyline and for a single point.
  for (size_t i = 1; i < points_.size(); ++i) length += Distance(points_[i - 1], points_[i]);
  return length;
}

// Needs a closed polyline and a position below the number of points; the SetBegin methods check
// both before they call this.
template <class Geometry, class Line>
void krPolyLineBase<Geometry, Line>::CycleTo(size_t position) {
  // The first and last points are the same place, so either choice changes nothing.
  if (position == 0 || position + 1 == points_.size()) return;
  // The duplicate end must go before the rotation, or it would land in the middle. For A B C A and
  // position 2: A B C, then C A B, then C A B C.
  points_.pop_back();
  std::rotate(points_.begin(), points_.begin() + static_cast<std::ptrdiff_t>(position), points_.end());
  points_.push_back(Point(points_.front()));
}

template class KR_EXPORT krLineContainerConstIteratorConvertor<krTPoint2d<double>, kr2dLine<double>>;
template class KR_EXPORT krLineContainerConstIteratorConvertor<krTPoint2d<float>, kr2dLine<float>>;
template class KR_EXPORT krLineContainerConstIteratorConvertor<krTPoint3d<double>, kr3dLine<double>>;
template class KR_EXPORT krLineContainerConstIteratorConvertor<krTPoint3d<float>, kr3dLine<float>>;
// The member functions above are defined in this source file, so a further coordinate type needs
// its own line here.
template class krPolyLineBase<kr2dGeometry<double>, kr2dLine<double>>;
template class krPolyLineBase<kr2dGeometry<float>, kr2dLine<float>>;
template class krPolyLineBase<kr3dGeometry<double>, kr3dLine<double>>;
template class krPolyLineBase<kr3dGeometry<float>, kr3dLine<float>>;

}  // namespace cadcam
