// A holder of three steps with round edges, as catalogues draw them.
#pragma once

#include "cadcam/profiles/smoothcorners.h"

namespace cc::test {

inline cadcam::kr2dContour<double> MakeRoundedHolderProfile() {
  // Points are radius and height, and the last repeats the first to close the contour.
  const cadcam::kr2dPolyLine<double> steps({{0, 0},
                                            {10, 0},
                                            {10, 10},
                                            {17, 10},
                                            {17, 20},
                                            {24, 20},
                                            {24, 30},
                                            {30, 30},
                                            {30, 50},
                                            {0, 50},
                                            {0, 0}});
  // Indices 1, 3, 5 and 7 pick the outer lower corners (10, 0), (17, 10), (24, 20) and (30, 30);
  // the rest stay sharp. A point inserted earlier shifts them.
  return cadcam::SmoothCorners(steps, 3, {1, 3, 5, 7});
}

}  // namespace cc::test
