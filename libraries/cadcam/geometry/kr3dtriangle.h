// A triangle in space that knows its box.
#pragma once

#include "mathdef/krboundingbox.h"

namespace cadcam {

template <class T>
class kr3dTriangle {
 public:
  using Point = krTPoint3d<T>;

  kr3dTriangle(const Point& p0, const Point& p1, const Point& p2) : p0_(p0), p1_(p1), p2_(p2) {
    // The box is built once, here. It stays right because the corners have no setters; code that
    // changes a corner would have to rebuild it.
    for (const Point& p : {p0, p1, p2}) box_.Extend(p);
  }

  const Point& GetP0() const { return p0_; }
  const Point& GetP1() const { return p1_; }
  const Point& GetP2() const { return p2_; }
  const kr3dBoundingBox<T>& GetBoundingBox() const { return box_; }

 private:
  Point p0_, p1_, p2_;
  kr3dBoundingBox<T> box_;
};

}  // namespace cadcam
