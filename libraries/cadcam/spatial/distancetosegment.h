// How far a point in space lies from a segment.
#pragma once

#include <algorithm>

#include "mathdef/krtpoint.h"

namespace cadcam {

// The ends may be the same point.
inline double GetDistanceToSegment(const krTPoint3d<double>& p, const krTPoint3d<double>& start,
                                   const krTPoint3d<double>& end) {
  const krTPoint3d<double> way = end - start, offset = p - start;
  const double square = way.SquaredLength();
  return (offset - (square > 0 ? std::clamp(offset.Dot(way) / square, 0.0, 1.0) : 0) * way).Length();
}

}  // namespace cadcam
