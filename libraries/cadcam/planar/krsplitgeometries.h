// Cuts planar lines and arcs where they meet, so that pieces have nothing but end points in common.
#pragma once

#include <cstdint>
#include <vector>

#include "cadcam/intersect/krmonotonecurve.h"

namespace cadcam {

inline constexpr size_t kNoIndex = static_cast<size_t>(-1);

// A piece of a curve of a list.
struct kr2dGeometryWithIndex {
  krMonotoneCurve geometry;
  size_t sourceIndex = kNoIndex;  // the position of that curve
  // Its end points in the list of split points; they are equal to the last bit.
  uint32_t start = 0, end = 0;
};

namespace krSplitGeometries {

struct krSplitResult {
  // All ends and cuts, by ascending y, then x. Those within the tolerance of each other along both axes are
  // one (kruniquepointsset.h).
  std::vector<krTPoint2d<double>> points;
  // Where curves without length lie, and those too short to have pieces; ascending, none an end of a piece.
  std::vector<uint32_t> lonePoints;
  // In the order of the curves, and along each in its direction.
  std::vector<kr2dGeometryWithIndex> pieces;
};

// Cuts curves where they cross or come within the tolerance of each other's ends, and arcs also where they
// turn back along an axis: a piece lies in the box that its ends span. Curves that are connected stay so. A
// line of no length stands for a point: it has no pieces and cuts nothing.
KR_EXPORT krSplitResult SplitGeometries(const std::vector<krLineOrArc>& curves, double tolerance);

// Whether splitting replaces the arc by its chord.
KR_EXPORT bool IsArcFlat(const kr2dArc<double>& arc, double tolerance);

}  // namespace krSplitGeometries
}  // namespace cadcam
