// Ends channels in front of what stands out of the hub beside the blades, as they end with the hub itself.
#pragma once

#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"

namespace RotConfSpace {

// The checker knows the collars alone. Between a channel's walls the ball is to be free everywhere: all its
// slices end at the same place of the layer, and their ends are as complete as before. A channel stays as it
// is where a collar stands in its middle. So much room is left between ball and collar.
void EndBesideCollars(const krBallOnContourCollisionChecker& collars, const krCachedContour& layer,
                      double room, krRoughingAreas& areas);

}  // namespace RotConfSpace
