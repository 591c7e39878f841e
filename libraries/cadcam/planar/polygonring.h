// The points of a polygon as the Booleans read them: where they lie, in either direction.
#pragma once

#include <boost/iterator/iterator_facade.hpp>
#include <cstddef>
#include <vector>

#include "mathdef/krtpoint.h"

namespace cadcam::kr2dPolygonBoolean {

// Fresh memory for the points can cost more than the operation itself.
class Ring {
 public:
  using Point = krTPoint2d<double>;

  class Iterator : public boost::iterator_facade<Iterator, const Point, boost::random_access_traversal_tag> {
   public:
    Iterator() = default;
    Iterator(const Point* point, ptrdiff_t step) : point_(point), step_(step) {}

   private:
    friend class boost::iterator_core_access;
    // As std::reverse_iterator does, one that runs backwards stands behind its point.
    const Point& dereference() const { return point_[step_ < 0 ? -1 : 0]; }
    bool equal(const Iterator& other) const { return point_ == other.point_; }
    void increment() { point_ += step_; }
    void decrement() { point_ -= step_; }
    void advance(ptrdiff_t count) { point_ += count * step_; }
    ptrdiff_t distance_to(const Iterator& other) const { return (other.point_ - point_) * step_; }

    const Point* point_ = nullptr;
    ptrdiff_t step_ = 1;
  };
  using iterator = Iterator;
  using const_iterator = Iterator;

  explicit Ring(const std::vector<Point>& points, bool isReversed = false) {
    const Point *first = points.data(), *last = first + points.size();
    begin_ = isReversed ? Iterator(last, -1) : Iterator(first, 1);
    end_ = isReversed ? Iterator(first, -1) : Iterator(last, 1);
  }

  Iterator begin() const { return begin_; }
  Iterator end() const { return end_; }

 private:
  Iterator begin_, end_;
};

}  // namespace cadcam::kr2dPolygonBoolean
