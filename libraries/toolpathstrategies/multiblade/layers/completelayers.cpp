#include "toolpathstrategies/multiblade/layers/completelayers.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "toolpathstrategies/multiblade/layers/krchannelcutmaker.h"
#include "toolpathstrategies/multiblade/layers/turnsoflinks.h"
#include "toolpathstrategies/multiblade/roughing/samplechannels.h"

namespace RotConfSpace {

namespace {

using Helper = krImpellerParamsHelper;
using LastLayer = krLeftovers::LastLayer;

// All cuts of a layer in the order of machining. There are links between them, and none within them.
std::vector<krBlade> GetPaths(const krImpellerLayer& layer) {
  std::vector<krBlade> paths;
  for (const krChannelCut& cut : layer.channelCuts) paths.emplace_back().push_back(cut.slice);
  for (const auto& channel : layer.adaptivePaths) paths.push_back(*channel);
  for (const auto& blade : layer.GetBlades()) {
    for (const auto& slice : *blade) {
      for (const auto& cut : *slice) {
        const auto alone = std::make_shared<krSlice>(*slice);
        alone->assign(1, cut);
        paths.emplace_back().push_back(alone);
      }
    }
  }
  return paths;
}

// Adds what the cuts leave of that. Returns whether it is too much for the layer below.
bool CompareWithPlan(const kr5axParams& params, double toolRadius, const krChannelCutMaker& cuts,
                     krImpellerLayer& layer, krLeftovers& leftovers) {
  const krChannelCutMaker::Gaps gaps = cuts.FindGaps();
  const bool isTorn = std::ranges::any_of(layer.channelCuts, &krChannelCut::isTorn);
  // Of the last layer: it mostly takes what others left above it.
  leftovers.isInChannels = gaps.areThere || layer.MeasureLength() < layer.plan.length - toolRadius;
  if (leftovers.isInChannels || isTorn) {
    std::ranges::move(SampleChannels(layer.plan, layer.layerHeight, toolRadius),
                      std::back_inserter(leftovers.doubtful));
    leftovers.isOtherEndOpen = cuts.IsOtherEndOpen() || (!leftovers.isInChannels && leftovers.isOtherEndOpen);
    krBallWays ways;
    for (const krBlade& path : GetPaths(layer)) std::ranges::move(path.GetWays(), std::back_inserter(ways));
    leftovers.inChannels = FindUncutPlace(layer.plan, layer.layerHeight, toolRadius, ways);
  }
  // Cuts that end a little early beside a clamp leave nothing, and the layer is complete. A strip beside a
  // wall, above which the blade leans over, goes with the next layer's cut. Below a hub's only layer there is
  // none that would meet what is left.
  return isTorn && gaps.areWide && !Helper::IsHubFinish(params);
}

}  // namespace

krLeftovers CompleteLayers(const kr5axParams& params, double toolRadius,
                           krMultiLayerRotConfSpace::Layers& layers,
                           interact::krUpdateHandlerExecutant& progress) {
  const bool avoidsIncompleteLayers =
      Helper::GetImpellerParams(params).GetCutParams().GetRestMaterialHandlingMode() ==
      krImpellerCutParams::RestMaterialHandlingMode::RmHmAvoidIncompleteLayers;
  const bool clearsChannels = Helper::NeedRoughAreas(params);
  krTurnsOfLinks turns(params, 2 * toolRadius);
  krLeftovers leftovers;
  bool meetsBlades = false;
  // Makes the layer's cuts. False: the job ends above it.
  const auto complete = [&](krImpellerLayer& layer) {
    std::optional<krChannelCutMaker> cuts;
    if (clearsChannels) {
      cuts.emplace(params, layer, toolRadius);
      layer.channelCuts = cuts->Get();
      turns.Spread(layer, GetPaths(layer));  // also where the job ends: the cut above turns towards this one
    }
    if (avoidsIncompleteLayers && !layer.HasIntersections()) {
      // Above the tips there is nothing to finish. What stands there would be too deep for the layers below.
      // Of blends, the tool that cut before may have left nothing on a layer.
      if (clearsChannels && !meetsBlades) leftovers.lastLayer = LastLayer::BeforeBlades;
      return !clearsChannels && (!meetsBlades || Helper::IsBlendFinish(params));
    }
    meetsBlades = true;
    if (!cuts) return true;
    const bool isIncomplete = CompareWithPlan(params, toolRadius, *cuts, layer, leftovers);
    leftovers.isAnyChannelEmpty |= cuts->HasEmptiedAreas();
    if (avoidsIncompleteLayers && isIncomplete) {
      leftovers.lastLayer = LastLayer::BeforeIncomplete;
      return false;
    }
    // Nobody needs them any more, and there are many layers.
    layer.GetRoughAreas().clear();
    layer.plan.channels.clear();
    return true;
  };
  for (auto next = layers.begin(); next != layers.end(); ++next) {
    progress.SetFraction(static_cast<double>(next - layers.begin()) / static_cast<double>(layers.size()));
    if (!*next || !(*next)->GetPointCreator() || complete(**next)) continue;
    layers.erase(next, layers.end());
    break;
  }
  progress.SetFraction(1);
  return leftovers;
}

}  // namespace RotConfSpace
