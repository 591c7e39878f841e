// Boxes that hang together.
#pragma once

#include <cstddef>
#include <vector>

#include "mathdef/krboundingbox.h"

namespace cadcam {

// For each box the smallest index of a box that it meets but for the gap, directly or through others.
std::vector<size_t> FindClusters(const std::vector<kr2dBoundingBox<double>>& boxes, double gap);

}  // namespace cadcam
