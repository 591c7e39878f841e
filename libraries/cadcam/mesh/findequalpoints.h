// Which points are the same, on a grid or exactly.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "mathdef/krtpoint.h"

namespace cadcam {

// Indices of points have 31 bits.
inline constexpr size_t kMaxPoints = 0x7FFFFFFF;

// The multiple of the step that is nearest to the value; a remainder of half a step rounds away from zero.
template <class T>
T RoundCoordinate(T value, T step);

// For each point, the index of the first one that rounds to the same multiples of the step; it may be its
// own. A step of 0 compares the points themselves, and so finds +0 and -0 equal. The number of points is
// limited to 2^31 - 1.
template <class T>
std::vector<uint32_t> FindEqualPoints(const std::vector<krTPoint3d<T>>& points, T step);

// Whether any two points are equal. Much quicker where there are none.
bool HaveEqualPoints(const std::vector<krTPoint3d<double>>& points);

}  // namespace cadcam
