// Cleans sets of closed polylines that cross themselves and each other, and smooths them.
//
// In all results outer boundaries run counter-clockwise and holes clockwise; nothing crosses, and neighbours
// with a common side are one. Coordinates are rounded to 1 / 2^25 of the largest one on the way, far from the
// origin to that of the polygons' size.
#pragma once

#include <cstdint>
#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::kr2dPolygonSimplify {

using PolyLines = std::vector<kr2dPolyLine<double>>;

// Which regions are filled, by how often the polygons run round them counter-clockwise.
enum class FillRule : uint32_t { Positive, Negative, EvenOdd, NonZero, TwoOrMore };

enum class SmoothType : uint32_t {
  Closing,             // fills notches and gaps narrower than twice the distance
  Opening,             // removes spikes and parts narrower than twice the distance
  ClosingThenOpening,  // both
};

// The region that the polygons fill under the rule, smoothed by an offset there and back. Distance 0 leaves
// it as it is. The tolerance is the largest distance between the offset's arcs and their chords; one of 0 or
// less raises, and so does an open polygon.
KR_EXPORT PolyLines SimplifyAndSmooth(const PolyLines& polygons, FillRule rule, SmoothType type,
                                      double distance, double tolerance);

// Polygons of three points or fewer, the closing one included, are skipped.
KR_EXPORT PolyLines Simplify(const PolyLines& polygons, FillRule rule);

// The region grown by a positive or shrunk by a negative distance; the polygons are such as Simplify returns.
// Outer corners become arcs with so many chords in a half turn.
KR_EXPORT PolyLines OffsetPolygons(const PolyLines& polygons, double distance, int segmentCount);

// The chords in a half turn of an arc that stays within the tolerance.
KR_EXPORT int ArcSegmentCount(double distance, double tolerance);

}  // namespace cadcam::kr2dPolygonSimplify
