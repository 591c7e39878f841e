// Corners of dense polylines, as they look from some distance.
#pragma once

#include <set>
#include <vector>

#include "mathdef/krtpoint.h"

namespace RotConfSpace {

// The numbers of the points where the line turns by more than the angle, in radians, between its places at
// the distance of the radius before and behind them. So the steps of a mesh don't count, and a corner that is
// rounded by many points is found once, where it is sharpest; two are found where the line turns much less in
// between. Places between points are looked at every step.
//
// A line whose first and last points are equal is closed. Points nearer to an end than the radius are no
// corners.
template <class Point>
KR_EXPORT std::set<size_t> FindOutlineCorners(const std::vector<Point>& points, double step, double radius,
                                              double angle);

}  // namespace RotConfSpace
