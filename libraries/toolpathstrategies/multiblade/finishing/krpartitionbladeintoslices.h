// Splits the cuts round a blade where they turn at its edges.
#pragma once

#include <functional>

#include "toolpathstrategies/multiblade/cuts/krblade.h"

namespace RotConfSpace {

// The parts follow each other as slices of their own. Slices of several cuts stay as they are, but for the
// last function.
struct krPartitionBladeIntoSlices {
  struct OpenEdges {
    bool leading = true, trailing = true;  // cuts are split there
  };
  // A cut has turned when it runs back by the step, in t. With both edges open, slices tell which way they
  // run. A cut without positions raises a krException.
  static void PartitionBladeIntoSlices(krBlade& blade, OpenEdges edges, double step);
  // Closed cuts only, and where they run across the way that the channels take: that turns away from the
  // meridian by the twist, in radians by t; without one they follow it.
  static void PartitionClosedCuts(krBlade& blade, OpenEdges edges,
                                  const std::function<double(double)>& twistAngle, double toolRadius);
  // Afterwards each slice has one cut, along which t only rises or only falls, and tells which.
  static void SplitSlicesByTDirection(krBlade& blade);
};

}  // namespace RotConfSpace
