// Sharp corners in place of arcs.
#pragma once

#include <cmath>

#include "cadcam/geometry/kr2dcontour.h"

namespace cadcam {

// Replaces every arc by the tangents at its ends, up to where they meet, so that the outline encloses the
// contour. Arcs of more than half a turn get several corners.
class KR_EXPORT kr2dArcsEliminator {
 public:
  static constexpr double kNoLimit = 1e308;

  // No tangent becomes longer than the limit, whose sign is ignored: where the corner lies farther away, an
  // arc that touches both tangents joins their ends. Without a limit a half circle raises, as its tangents
  // never meet.
  explicit kr2dArcsEliminator(double extensionLimit) : limit_(std::abs(extensionLimit)) {}

  // The flag keeps arcs whose corner lies beyond the limit as they are; the result shares them. Points,
  // polylines and contours among the elements are left out.
  kr2dContour<double> EliminateArcs(const kr2dContour<double>& contour, bool keepArcsNeedingRounding) const;

 private:
  double limit_;
};

}  // namespace cadcam
