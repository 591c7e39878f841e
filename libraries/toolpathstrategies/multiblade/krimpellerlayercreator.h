// Turns one layer of an impeller job into cuts.
#pragma once

#include "misc/krupdatehandlerexecutant.h"
#include "platform/tpengine/impeller/krimpellerlayer.h"
#include "platform/tpengine/impeller/krimpellerlayercreatorparams.h"
#include "platform/tpengine/impeller/krimpellerlayerinfo.h"
#include "toolpathstrategies/multiblade/krmultibladedebugvisualizer.h"

class krOnTheFly5axData;
class krProgressStep;

namespace RotConfSpace {

class krImpellerLayerCreator : public krImpellerLayerCreatorParams {
 public:
  // What the builder of all layers lends; any of it may be missing.
  struct Surroundings {
    misc::krAutoPointer<interact::krUpdateHandlerExecutant> progress;
    misc::krAutoPointer<krProgressStep> progressStep;  // gives the next fractions of the progress
    krOnTheFly5axData* onTheFlyData = nullptr;
    misc::krAutoPointer<krMultibladeDebugVisualizer> visualizer;
  };

  krImpellerLayerCreator(const krImpellerLayerCreatorParams& params, const krImpellerLayerInfo& info,
                         const Surroundings& surroundings);
  ~krImpellerLayerCreator();

  // Once for each creator. The layer is never empty, but has no cuts where nothing is left at its offsets.
  misc::krAutoPointer<krImpellerLayer> Create();
};

}  // namespace RotConfSpace
