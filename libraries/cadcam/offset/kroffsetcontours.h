// Contours from the parts that are left of raw offsets.
#pragma once

#include <vector>

#include "cadcam/offset/kroffsetpaths.h"

namespace cadcam {

// Chains of curves, each of which starts exactly where the one before it ends.
struct krOffsetChain {
  std::vector<krMonotoneCurve> curves;
  bool isClosed;
};

struct krJointLimits {
  double distance;   // of the offset: the radius of the arcs around vertices
  double tolerance;  // runs of curves no longer than this become lines of more than twice that length
  double reach;      // ends within it meet, the nearest first; shorter chains are dropped
  double gap;        // what may be missing of a path where no other one goes on
};

// Chains the clear parts of the paths.
std::vector<krOffsetChain> ConnectClearParts(const std::vector<krOffsetPath>& paths,
                                             const std::vector<krChordIntervals>& clearPositions,
                                             const krJointLimits& limits);

// Where neighbours cross again just before their common end, both are cut back to that crossing.
void RepairJunctions(krOffsetChain& chain);

kr2dContour<double> CreateContour(const krOffsetChain& chain);

}  // namespace cadcam
