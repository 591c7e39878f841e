// Where a tool that isn't round is on its way. Only the sources of collision checks include it.
#pragma once

#include <cmath>

#include "collision/primitives/krdynamicpos.h"
#include "mathdef/krmatrix.h"

namespace cc::detail_ {

// Maps the tool's own frame to the part's. A reference along the axis raises 2189, unless it is the world x
// axis.
cadcam::krMatrix<double, 4, 4> GetFrame(const krStaticPos& position);

// The frame of the tool on its way: the tip goes straight, the axis turns evenly and the tool about its axis.
class ToolFrame {
 public:
  using Point = krStaticPos::Point;
  using Matrix = cadcam::krMatrix<double, 4, 4>;

  explicit ToolFrame(const krDynamicPos& move);

  Matrix At(double t) const;
  // How far a point comes at most, so far away from the axis and from the tip.
  double GetLongestWay(double fromAxis, double fromTip) const {
    return way_.Length() + std::abs(spin_) * fromAxis + angle_ * fromTip;
  }

 private:
  Matrix start_;
  Point way_, turnAxis_{0, 0, 1};
  double angle_ = 0, spin_ = 0;  // radians
};

}  // namespace cc::detail_
