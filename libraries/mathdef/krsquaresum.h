// Which way directions turn least: among the normals of a surface, the way along which it is straight.
#pragma once

#include "mathdef/krtpoint.h"

namespace mathdef {

// The sum of w * n * n^T over vectors n with their weights w.
class krSquareSum {
 public:
  using Point = cadcam::krTPoint3d<double>;

  void Add(const Point& n, double weight) {
    for (int k = 0; k < 3; ++k) columns_[k] += n * (weight * n[k]);
    weight_ += weight;
  }
  void Add(const krSquareSum& other, double factor) {
    for (int k = 0; k < 3; ++k) columns_[k] += other.columns_[k] * factor;
    weight_ += other.weight_ * factor;
  }

  // Turns the wanted direction as far as it takes to be perpendicular to most vectors. The less they differ,
  // the less it turns beyond that. Its length has no meaning.
  Point FindAcross(const Point& wanted) const {
    constexpr double kStiffness = 0.01;
    const double diagonal = kStiffness * weight_;
    const Point a = columns_[0] + Point(diagonal, 0, 0), b = columns_[1] + Point(0, diagonal, 0),
                c = columns_[2] + Point(0, 0, diagonal);
    return {wanted.Dot(b.Cross(c)), a.Dot(wanted.Cross(c)), a.Dot(b.Cross(wanted))};
  }

 private:
  Point columns_[3];
  double weight_ = 0;
};

}  // namespace mathdef
