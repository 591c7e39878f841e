// Closed loops of points without stretches that run there and back.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "mathdef/krtpoint.h"

namespace cadcam {

// The numbers of the points that stay, in order. A point goes when it lies within the tolerance of one beside
// it, or when the shorter of the two segments at it runs back along the other within the tolerance. The loop
// doesn't repeat its first point. Nothing stays of a loop that has no area left.
std::vector<size_t> RemoveFoldBacks(std::span<const krTPoint2d<double>> loop, double tolerance);

}  // namespace cadcam
