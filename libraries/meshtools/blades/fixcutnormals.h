// Smooths single normals that jump out of a cut.
#pragma once

#include "meshtools/slicing/krcutpointfactory.h"

namespace meshtools {

struct krNormalPeakLimits {
  // How sharply a normal may turn against its neighbours: the sum of 1 - cosine over the step, to both sides.
  double threshold = 200;
  double gap = 0.001;  // peaks that are nearer to each other count as one with what lies between them
};

// The steps are measured by the values u, which rise along the cut; there may be one more of them than
// points. Normals that jump are put between those of the points before and behind.
KR_EXPORT void FixCutNormals(std::vector<CutPoint>& points, const std::vector<double>& u,
                             const krNormalPeakLimits& limits = {});

}  // namespace meshtools
