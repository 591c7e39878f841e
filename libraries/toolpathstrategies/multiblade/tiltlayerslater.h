// Tilts the tools of a job when all of its layers are there, so that they lean alike in layers that lie on
// top of each other.
#pragma once

#include "platform/tpengine/impeller/krimpellerlayer.h"

namespace RotConfSpace {

// Of the cuts that lie one above the other, some are tilted by themselves. The others get directions between
// those, unless the tool touches something.
struct krTiltLaterOptions {
  double startShare = 0, endShare = 0;  // of the cuts, that come before the first such one and after the last
  int intermediateCount = 0;            // of such ones between these two, at least
  double clearance = 0;                 // radians that their tools may tilt further without touching anything
};

void TiltLayersLater(const krTiltLaterOptions& options, const krMultiLayerRotConfSpace::Layers& layers);

}  // namespace RotConfSpace
