// The straight lines that the tool's axis runs along beside a blade when the tool cuts with its side.
#pragma once

#include <utility>
#include <vector>

#include "collision/primitives/krdynamicpos.h"

namespace RotConfSpace {

class krBladeRulings {
 public:
  using Point = cc::krStaticPos::Point;

  // The tool's way round the blade; at least two positions.
  explicit krBladeRulings(std::vector<cc::krStaticPos> way) : way_(std::move(way)) {}

  struct Nearest {
    double distance = 1e308;
    Point direction;  // towards the shank, of unit length
  };
  // Of the surface between the lines, which go on above the blade and below it. A ball as wide as the tool
  // that touches the blade has its centre there.
  Nearest FindNearest(const Point& center) const;

 private:
  std::vector<cc::krStaticPos> way_;
};

}  // namespace RotConfSpace
