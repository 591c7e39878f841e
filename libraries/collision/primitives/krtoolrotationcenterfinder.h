// The circle about which a tool part tips when its axis tilts.
#pragma once

#include "collision/primitives/krcollpiece.h"

namespace cc {

// The lowest piece decides, of equally low ones the last. Lenses don't count.
class KR_EXPORT krToolRotationCenterFinder {
 public:
  struct Center {
    double height, radius;  // above the tool tip; from the axis
  };

  void Visit(const krCollPiece& piece);
  // None if no piece has counted.
  const std::optional<Center>& GetCenter() const { return center_; }

 private:
  std::optional<Center> center_;
  double lowestZ_ = 0;
};

}  // namespace cc
