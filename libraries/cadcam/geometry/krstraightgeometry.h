// What points, lines and polylines of the plane and of space have in common.
//
// Geometry is kr2dGeometry or kr3dGeometry of double or float.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <initializer_list>
#include <iterator>
#include <type_traits>
#include <utility>
#include <vector>

#include "cadcam/geometry/kr2dgeometry.h"
#include "cadcam/geometry/kr3dgeometry.h"

namespace cadcam {

// A point geometry is a plain point too: it has its coordinates and arithmetic.
template <class Geometry>
class KR_EXPORT krPointBase : public Geometry, public Geometry::Point {
 public:
  using Point = typename Geometry::Point;
  using Box = typename Geometry::Box;
  using T = typename Geometry::Coordinate;

  krPointBase() = default;
  krPointBase(const Point& point) : Point(point) {}
  krPointBase(T x, T y)
    requires std::constructible_from<Point, T, T>
      : Point(x, y) {}
  krPointBase(T x, T y, T z)
    requires std::constructible_from<Point, T, T, T>
      : Point(x, y, z) {}

  Box GetBoundingBox() const override { return Box(*this, *this); }
  Point GetStartPoint() const override { return *this; }
  Point GetEndPoint() const override { return *this; }
  bool IsValid(T) const override { return true; }
  T GetLength() const override { return 0; }
};

// A straight segment; it may have no length.
template <class Geometry>
class KR_EXPORT krLineBase : public Geometry {
 public:
  using Point = typename Geometry::Point;
  using Box = typename Geometry::Box;
  using T = typename Geometry::Coordinate;

  krLineBase() = default;
  krLineBase(const Point& start, const Point& end) : start_(start), end_(end) {}

  Box GetBoundingBox() const override {
    Box box(start_, start_);
    box.Extend(end_);
    return box;
  }
  Point GetStartPoint() const override { return start_; }
  Point GetEndPoint() const override { return end_; }
  void SetStartPoint(const Point& point) { start_ = point; }
  void SetEndPoint(const Point& point) { end_ = point; }
  bool IsValid(T) const override { return true; }
  T GetLength() const override { return (end_ - start_).Length(); }
  void Reverse() override { std::swap(start_, end_); }

 private:
  Point start_, end_;
};

// Walks a sequence of points as the lines between them: n points give n - 1 lines.
template <class Point, class Line>
class KR_EXPORT krLineContainerConstIteratorConvertor {
 public:
  using iterator_category = std::input_iterator_tag;
  using value_type = Line;
  using difference_type = std::ptrdiff_t;
  using pointer = const Line*;
  using reference = Line;

  krLineContainerConstIteratorConvertor() = default;
  // The position is an index. The end of a sequence that has points stands at its last point.
  krLineContainerConstIteratorConvertor(const std::vector<Point>& points, size_t position)
      : points_(&points), position_(position == points.size() && position > 0 ? position - 1 : position) {}

  // The line from the point here to the next; without one it raises "Dereference of bad pointer".
  Line operator*() const {
    if (!points_ || position_ >= points_->size() || position_ + 1 == points_->size()) ThrowBadPosition();
    return Line((*points_)[position_], (*points_)[position_ + 1]);
  }
  krLineContainerConstIteratorConvertor& operator++() { return ++position_, *this; }
  krLineContainerConstIteratorConvertor operator++(int) {
    const krLineContainerConstIteratorConvertor old = *this;
    return ++position_, old;
  }
  krLineContainerConstIteratorConvertor& operator--() { return --position_, *this; }
  // The index of the point where the line starts.
  size_t GetPosition() const { return position_; }
  friend bool operator==(const krLineContainerConstIteratorConvertor&,
                         const krLineContainerConstIteratorConvertor&) = default;

 private:
  [[noreturn]] static void ThrowBadPosition();

  const std::vector<Point>* points_ = nullptr;
  size_t position_ = 0;
};

// Points joined by straight segments, in the order of travel.
template <class Geometry, class Line>
class KR_EXPORT krPolyLineBase : public Geometry {
 public:
  using Point = typename Geometry::Point;
  using Box = typename Geometry::Box;
  using T = typename Geometry::Coordinate;
  using LineIterator = krLineContainerConstIteratorConvertor<Point, Line>;

  krPolyLineBase() = default;
  // Each point is added as by AddPoint.
  explicit krPolyLineBase(const std::vector<Point>& points);
  krPolyLineBase(std::initializer_list<Point> points) : krPolyLineBase(std::vector<Point>(points)) {}

  // Appends the point unless it lies within 1e-12 (float points in space: 1e-6) of the last one.
  void AddPoint(const Point& point);
  // Direct access; the points need not keep AddPoint's distance.
  const std::vector<Point>& GetPoints() const { return points_; }
  std::vector<Point>& GetPoints() { return points_; }

  // Whether the last point equals the first exactly. An empty polyline raises 2190.
  bool IsClosed() const;
  // Makes the last point equal to the first: points at the end that lie within AddPoint's distance of the
  // start are dropped, then the start is appended. Raises 2216 when fewer than two points are left.
  void Close();

  // The segments as lines.
  LineIterator GetLinesBegin() const { return {points_, 0}; }
  LineIterator GetLinesEnd() const { return {points_, points_.size()}; }

  Box GetBoundingBox() const override;
  // An empty polyline raises 2230.
  Point GetStartPoint() const override;
  Point GetEndPoint() const override;
  bool IsValid(T) const override { return !points_.empty(); }
  T GetLength() const override;
  void Reverse() override { std::reverse(points_.begin(), points_.end()); }

 protected:
  // Starts a closed polyline at another of its points.
  void CycleTo(size_t position);

 private:
  std::vector<Point> points_;
};

}  // namespace cadcam
