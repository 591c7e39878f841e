// Takes over the directions that a host gives along the blades.
#pragma once

#include "platform/tpengine/impeller/krblade.h"
#include "toolpathstrategies/multiblade/krallrails.h"

class krOnTheFly5axData;

namespace RotConfSpace {

struct krSwarfTiltRailOptions {
  krAllRails layer;            // without rails: what these need of the layer
  bool needsChannels = false;  // the host's data for roughing count, else those for finishing
  enum class Smoothing { None, Spline, Blend };
  Smoothing smoothing = Smoothing::None;
};
// The host's columns are shared out among the blades in their order; a blade without one keeps what it has.
// Those without a tilt rail lose their slices. A direction without length raises 2189.
void DoCreateSwarfTiltRails(const krOnTheFly5axData& host, const krSwarfTiltRailOptions& options,
                            krBlades& blades);

}  // namespace RotConfSpace
