// Smooth profile curves with as few points as they need, and what is done with parts of them.
#pragma once

#include <optional>

#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"
#include "meshtools/revolved/krvirtualcontour.h"

namespace RotConfSpace {

// Half of the tolerance goes to the offsets that the contour is made by. A contour of which nothing is left
// raises.
KR_EXPORT misc::krAutoPointer<krContour> CreateSmoothContour(const krVirtualContour& contour,
                                                             double tolerance);
// Points stand close where the curve bends, and no further apart than the largest step; 0 is the whole
// length. An empty contour raises.
KR_EXPORT misc::krAutoPointer<krContour> ResampleContour(const krContour& contour, double tolerance,
                                                         double largestStep);

struct krContourRange {
  double from, to;
};
// The stretch of a contour that runs inside a radius and between two heights, as far as it can be found by
// looking at 10,000 places. None if there is none, or if it doesn't leave the box even when it's lengthened.
KR_EXPORT std::optional<krContourRange> FindParameterRangeInBox(const krContour& contour, double maxRadius,
                                                                double minHeight, double maxHeight,
                                                                double tolerance);

// The open surface that a stretch of a profile sweeps. Points closer than the tolerance to the one before are
// left out.
KR_EXPORT cadcam::krTMesh<double> CreateRevolvedMesh(const cadcam::krTCylCoordSpace<double>& space,
                                                     const krContour& contour, const krContourRange& range,
                                                     double tolerance, measures::krUnitsFactory::Units units);

}  // namespace RotConfSpace
