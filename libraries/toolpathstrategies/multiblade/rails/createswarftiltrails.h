// Takes over the directions that a host gives along the blades.
#pragma once

#include <optional>

#include "engine/job/krimpellertiltdata.h"
#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/rails/krallrails.h"

class krOnTheFly5axData;

namespace RotConfSpace {

struct krSwarfTiltRailOptions {
  krAllRails layer;            // without rails: what these need of the layer
  bool needsChannels = false;  // the host's data for roughing count, else those for finishing
  enum class Smoothing { None, Spline, Blend };
  Smoothing smoothing = Smoothing::None;
};
// Each blade gets the host's column that was made along it; without one it keeps what it has. Those without a
// tilt rail lose their slices. A direction without length raises 2189.
void DoCreateSwarfTiltRails(const krOnTheFly5axData& host, const krSwarfTiltRailOptions& options,
                            krBlades& blades);

// On which of the blades these places lie, too. On whole wheels layers don't all begin with the same blade.
// Empty without places here or there.
std::optional<size_t> FindNearestBlade(const std::vector<krBladeBothSidesTiltInfo<krTiltPosition>>& blades,
                                       const krBladeBothSidesTiltInfo<krTiltPosition>& positions);

}  // namespace RotConfSpace
