// The boundaries of the region that a set of rings fills under a fill rule.
#pragma once

#include <cstdint>
#include <vector>

#include "mathdef/krtpoint.h"

namespace cadcam::kr2dPolygonSimplify {

// Which regions are filled, by how often the rings run round them counter-clockwise.
enum class FillRule : uint32_t { Positive, Negative, EvenOdd, NonZero, TwoOrMore };

namespace detail {

using Ring = std::vector<krTPoint2d<double>>;

struct Boundaries {
  std::vector<Ring> outer;  // counter-clockwise
  std::vector<Ring> holes;  // clockwise
};

// Rings end with their first point, here and in the result, and may cross, touch, overlap and repeat in any
// way. Points are first rounded to 1 / 2^25 of the largest coordinate; only crossings lie between the grid
// points. The result keeps the filled side on its left. An unknown rule raises.
Boundaries TraceBoundaries(const std::vector<Ring>& rings, FillRule rule);

}  // namespace detail
}  // namespace cadcam::kr2dPolygonSimplify
