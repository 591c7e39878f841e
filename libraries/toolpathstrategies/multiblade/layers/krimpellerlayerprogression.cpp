#include "toolpathstrategies/multiblade/layers/krimpellerlayerprogression.h"

#include <algorithm>
#include <cmath>

#include "misc/krexception.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerpatternparams.h"

namespace RotConfSpace {

void krImpellerLayerProgression::Init(const krImpellerParams& params, double hubSideHeight,
                                      double shroudSideLevel) {
  using Pattern = krImpellerPatternParams::Pattern;
  using SubPattern = krImpellerPatternParams::SubPattern;
  const krImpellerMachLayerDefParams& layers = params.GetMachLayerDefParams();
  const krImpellerOffsetAndClearanceParams& offsets = params.GetOffsetAndClearanceParams();
  const SubPattern subPattern = params.GetPatternParams().GetSubPattern();
  const double hub = offsets.GetHubOffset(), blade = offsets.GetBladeOffset();
  const double shroud = offsets.GetShroudOffset();
  const double distance = layers.GetDistBetwLayers();
  const auto countLayers = [&](double height) {
    const int count = static_cast<int>(std::clamp(std::ceil(height / distance), -1e9, 1e9));
    return layers.GetLimitNumberOfLayersFlg() ? std::min(count, layers.GetNoLayers()) : count;
  };

  *this = {.hubOffsetStart = hub, .shroudOffsetStart = shroud, .layerDistance = distance};
  if (params.GetPatternParams().GetPattern() == Pattern::IpHubFinishing ||
      subPattern == SubPattern::IspSwarf) {
    layerCount = 1;
  } else if (subPattern == SubPattern::IspOffsetFromHub) {
    layerCount = countLayers(hubSideHeight - hub + blade);
    hubOffsetStart += (layerCount - 1) * distance;
    hubOffsetStep = -distance;
  } else if (subPattern == SubPattern::IspOffsetFromShroud) {
    layerCount = countLayers(shroud - (hub + shroudSideLevel) + blade);
    shroudOffsetStart -= distance;
    shroudOffsetStep = -distance;
    blendStart = 1;
  } else if (subPattern == SubPattern::IspBlendBetwHubAndShroud) {
    const double start = 0.01 * layers.GetBlendStartPercent();
    const double band = 0.01 * layers.GetBlendEndPercent() - start;
    const double height = std::max(hubSideHeight, -shroudSideLevel);
    const double span = (height - hub + shroud + blade) * band;
    layerCount = layers.GetLimitNumberOfLayersFlg() ? layers.GetNoLayers() : countLayers(span);
    if (layerCount == 0) return;
    layerDistance = span / layerCount;
    blendStep = -band / layerCount;
    blendStart = 1 - start + blendStep;
  } else {
    throw misc::krException(0, L"RotConfSpace::krImpellerLayerProgression::Init: Invalid SubPattern");
  }
}

}  // namespace RotConfSpace
