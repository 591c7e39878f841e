// Boundaries without the stretches where they run back along each other.
#pragma once

#include <span>
#include <vector>

#include "mathdef/krtpoint.h"

namespace cadcam {

using krBoundaryLoop = std::span<const krTPoint2d<double>>;

// Whether edges run along each other in opposite directions, nowhere farther apart than the width. Loops end
// with their first point.
bool HaveCommonEdges(const std::vector<krBoundaryLoop>& loops, double width);

// The loops of the same region without such stretches: neighbours become one, and walls without thickness
// vanish. The region lies on the left of the loops, here and in the result. Points next to the stretches move
// by no more than a few widths, and what is no wider itself goes too. Of regions that touch in a point each
// has a loop of its own.
std::vector<std::vector<krTPoint2d<double>>> RemoveCommonEdges(const std::vector<krBoundaryLoop>& loops,
                                                               double width);

}  // namespace cadcam
