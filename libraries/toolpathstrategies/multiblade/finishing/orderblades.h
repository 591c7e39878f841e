// The order in which the blades of a layer are machined, and where closed cuts round them begin.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krblade.h"

namespace RotConfSpace {

// Blades follow each other round the part and begin behind the widest gap. Those without a cut at the height
// that all blades share come last.
void DoSortBladesByAngle(krBlades& blades);

// Where one channel is half as wide again as all others, blades are missing: marks the sides that face it;
// a blade alone has no channel at all. A layer that passes over the top of a blade finds it in several
// pieces; each has its neighbours at its own height.
void MarkOuterSides(krBlades& blades);

struct krClosedCutStart {
  bool isAtLeadingEdge = false;
  bool hasLargestAngle = false;  // of the positions at that edge, else the smallest
  double tolerance = 0;          // how far from the very end, in t, they lie
};
// Opens the first cut of each slice that runs all round a blade. Cuts without positions raise a krException.
void DoRotateClosedCuts(krBlades& blades, const krClosedCutStart& start);

}  // namespace RotConfSpace
