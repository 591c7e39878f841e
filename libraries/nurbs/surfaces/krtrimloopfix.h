// Makes trim loops from curves of a surface's parameter plane that don't quite form them.
//
// The curves of a loop come in order; see JoinTrimLoop for what is made up for. Surfaces are untrimmed, and
// stay as they were when an operation fails.
#pragma once

#include "nurbs/curves/krcurvarray.h"
#include "nurbs/surfaces/krsurface.h"

class KR_EXPORT krTrimLoopFix {
 public:
  // Joins the curves, then fits surface and loop to each other.
  static krTrimLoop All(krSurface& surface, const krCurvArray& curves, double tolerance);
  // The outer loop comes first, then the inner ones in their order.
  static std::vector<krTrimLoop> All(krSurface& surface, const krCurvArray& outerCurves,
                                     const std::vector<krCurvArray>& innerCurves, double tolerance);
  // Only joins the curves.
  static krTrimLoop Gaps(const krSurface& surface, const krCurvArray& curves, double tolerance);
  // Lets a closed surface run on past its seam as far as the loop does, and cuts it down to the loop. Where
  // the loop leaves a surface that isn't closed, the loop is cut back instead.
  static void LoopOverlappingNaturalBoundingLoop(krSurface& surface, krTrimLoop& loop, double tolerance);
};
