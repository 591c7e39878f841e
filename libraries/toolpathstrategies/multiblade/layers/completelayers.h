// Clears the channels of all layers: makes the cuts between their walls.
#pragma once

#include "misc/krupdatehandlerexecutant.h"
#include "params/kr5axparams.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/layers/krleftovers.h"

namespace RotConfSpace {

// From layer to layer, since tools turn on the way from one to the next. Jobs that avoid incomplete layers
// end in front of the first one, which is taken out with all behind it. Returns what stays of the channels.
krLeftovers CompleteLayers(const kr5axParams& params, double toolRadius,
                           krMultiLayerRotConfSpace::Layers& layers,
                           interact::krUpdateHandlerExecutant& progress);

}  // namespace RotConfSpace
