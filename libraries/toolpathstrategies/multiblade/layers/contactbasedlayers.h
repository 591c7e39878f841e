// Layers from surfaces that are laid over a blade, instead of slices: the tool touches it everywhere.
#pragma once

#include "toolpathstrategies/multiblade/layers/krimpellerlayerdescriber.h"
#include "toolpathstrategies/multiblade/layers/krlayermaker.h"

namespace meshtools {
class krBladeSpline;
}

namespace RotConfSpace {

// Over a blade with its fillets.
misc::krAutoPointer<meshtools::krBladeSpline> MakeBladeSpline(const krImpellerTask& task,
                                                              const krWheel& wheel, double layerDistance,
                                                              const meshtools::krMeshes& surfaces);

void CreateContactBasedLayers(const krImpellerTask& task, const krWheel& wheel,
                              const krImpellerLayerProgression& progression,
                              const krImpellerLayerDescriber& describer, krLayerMaker& maker,
                              krLayerMaker::Layers& layers);

}  // namespace RotConfSpace
