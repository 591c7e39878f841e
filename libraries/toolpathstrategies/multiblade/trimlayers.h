// Leaves only a part of what an impeller job would cut.
#pragma once

#include "platform/tpengine/impeller/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/krsixparametercoverage.h"

namespace RotConfSpace {

// A band of layers, or a part of the blades with its own limits on each side. Where positions lie between the
// first layer and the last one is told by v: 0 to 1, the other way round when isReversed.
struct StripeSettings {
  // Reads the job's research switches.
  explicit StripeSettings(const kr5axParams& params);

  bool isStripe;
  bool isReversed;
  bool isHelical;
  double top, bottom;        // v
  bool cutsTop, cutsBottom;  // a helix ends there; else it goes on to the end of the job
  int startPoint;            // the blade position where a helix is cut
  misc::krAutoPointer<krSixParameterCoverage> coverage;  // comes before the stripe; may be empty
};

// Takes positions out of the layers' blades. Cuts, slices and layers may be left empty.
void TrimLayers(const StripeSettings& settings, krMultiLayerRotConfSpace::Layers& layers);

}  // namespace RotConfSpace
