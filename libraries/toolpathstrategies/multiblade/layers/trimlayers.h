// Leaves of all layers only what the job asks for: a stripe between two of them, or a region round the
// blades. Layers of which nothing stays are taken out.
#pragma once

#include <optional>

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/layers/krsixparametercoverage.h"

namespace RotConfSpace {

// Research switches of the job. Places between the layers are given by v: 0 at the shroud and 1 at the hub,
// or the other way round.
struct krLayerCoverageSettings {
  explicit krLayerCoverageSettings(const kr5axParams& params);

  bool hasStripe;
  double top, bottom;  // of the stripe; without one those of the blades
  bool isFromHub;      // v grows towards the shroud
  bool isHelical;
  int startPoint;  // the blade position where helical paths begin
  // Whether a helical path ends within the stripe; else it goes on to its own end.
  bool cutsTop, cutsBottom;
  std::optional<krSixParameterCoverage> coverage;  // in place of the stripe
};

void TrimLayers(const krLayerCoverageSettings& settings, krMultiLayerRotConfSpace::Layers& layers);

}  // namespace RotConfSpace
