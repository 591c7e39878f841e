// Contours from the parts that are left of raw offsets.
#pragma once

#include <vector>

#include "cadcam/planar/kroffsetpaths.h"

namespace cadcam {

// Chains of curves, each of which starts exactly where the one before it ends.
struct krOffsetChain {
  std::vector<krMonotoneCurve> curves;
  bool isClosed;
};

// Chains the clear parts of the paths. Ends within the reach of each other meet, the nearest first. Chains no
// longer than the reach are dropped, and runs of curves no longer than the tolerance become lines of more
// than twice that length.
std::vector<krOffsetChain> ConnectClearParts(const std::vector<krOffsetPath>& paths,
                                             const std::vector<krChordIntervals>& clearPositions,
                                             double tolerance, double reach);

// Where neighbours cross again just before their common end, both are cut back to that crossing.
void RepairJunctions(krOffsetChain& chain);

kr2dContour<double> CreateContour(const krOffsetChain& chain);

}  // namespace cadcam
