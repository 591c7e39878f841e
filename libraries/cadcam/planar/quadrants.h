// The quadrants in which an edge may point, one bit each counter-clockwise.
#pragma once

#include <cstdint>

#include "mathdef/krtpoint.h"

namespace cadcam {

constexpr uint8_t kRightQuadrants = 0b1001, kUpperQuadrants = 0b0011, kAllQuadrants = 0b1111;

// All but for the width: an edge that runs along an axis within it may point to both sides.
inline uint8_t GetQuadrants(const krTPoint2d<double>& way, double width = 0) {
  const auto choose = [width](double along, uint8_t ahead) -> uint8_t {
    return along > width ? ahead : along < -width ? kAllQuadrants ^ ahead : kAllQuadrants;
  };
  return choose(way.x, kRightQuadrants) & choose(way.y, kUpperQuadrants);
}

inline uint8_t GetOppositeQuadrants(uint8_t quadrants) {
  return (quadrants << 2 | quadrants >> 2) & kAllQuadrants;
}

}  // namespace cadcam
