// The outlines of a region that closed paths describe.
#pragma once

#include <functional>
#include <vector>

#include "cadcam/planar/krpathnetwork.h"

namespace cadcam {

// How often the paths of two groups run round a place, counter-clockwise.
struct krWindingNumbers {
  int first = 0, second = 0;
};

struct krOutlinedRegion {
  using Loop = std::vector<krTPoint2d<double>>;
  Loop outline;
  std::vector<Loop> holes;
};

// What is filled, in pieces. The outlines have the filled side on their right: outer ones run clockwise,
// holes counter-clockwise. They end with their first point, and touch themselves and each other in corners at
// most. Where the paths come as near to each other as the width they count as touching, so that neighbours
// are one, and no walls or gaps as thin as that remain. Points that the region shares with the paths are the
// same, bit for bit.
std::vector<krOutlinedRegion> OutlineRegion(const std::vector<krClosedPath>& first,
                                            const std::vector<krClosedPath>& second,
                                            const std::function<bool(krWindingNumbers)>& isFilled,
                                            double width, double thinnest = 0);

}  // namespace cadcam
