/*
 * Turns layer numbers into the offsets and blend values that say where a layer of an impeller job
 * lies. The constructor works out the hub and shroud offsets and the blend band once, and the
 * describing methods combine them with a layer number, then mark second cuts and the two ends of a
 * helix. Transitions follow the same formulas half a layer off. RaiseHub changes the stored hub
 * offset, so it must be called before the layers it is to move are described.
 */
#include "toolpathstrategies/multiblade/layers/krimpellerlayerdescriber.h"

#include <algorithm>

#include "params/kr5axparams.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/researchswitches.h"

namespace RotConfSpace {

namespace {

const krImpellerParams& GetImpellerParams(const kr5axParams& params) {
  return krImpellerParamsHelper::GetImpellerParams(params);
}

}  // namespace

// Params is kept by reference and must outlive the describer. The offsets are copied, so RaiseHub
// leaves the job's parameters as they were.
krImpellerLayerDescriber::krImpellerLayerDescriber(const kr5axParams& params)
    : params_(params), layers_(GetImpellerParams(params).GetMachLayerDefParams()) {
  const krImpellerOffsetAndClearanceParams& offsets = GetImpellerParams(params).GetOffsetAndClearanceParams();
  hubOffset_ = offsets.GetHubOffset();
  shroudOffset_ = offsets.GetShroudOffset();
  // The percents count from the shroud but blend values from the hub, so start and end change
  // places: 20 to 70 percent gives a start of 0.3 and a range of 0.8 - 0.3 = 0.5.
  blendStart_ = (100 - layers_.GetBlendEndPercent()) * 0.01;
  blendRange_ = (100 - layers_.GetBlendStartPercent()) * 0.01 - blendStart_;
}

krImpellerLayerInfo krImpellerLayerDescriber::Describe(double hubOffset, double shroudOffset,
                                                       double blendValue) const {
  krImpellerLayerInfo info;
  info.hubOffset = hubOffset;
  info.shroudOffset = shroudOffset;
  info.blendValue = blendValue;
  // The upper values equal the layer's own until a caller sets the one that differs for the layer
  // above.
  info.upperHubOffset = hubOffset;
  info.upperShroudOffset = shroudOffset;
  info.upperBlendValue = blendValue;
  return info;
}

double krImpellerLayerDescriber::GetLayerDistance() const {
  if (!krImpellerParamsHelper::IsHubFinish(params_)) return layers_.GetDistBetwLayers();
  const krImpellerCutParams& cuts = GetImpellerParams(params_).GetCutParams();
  // Slices between two layers split the distance into one more step than there are slices: 3
  // slices with a step of 0.5 make 2.
  return (cuts.GetNumberOfIntermediateSlices() + 1) * cuts.GetIntermediateSlicesDepthStep();
}

krImpellerLayerInfo krImpellerLayerDescriber::DescribeHubOffsetLayer(int layer, int count,
                                                                     double extra) const {
  const double step = GetLayerDistance(), offset = hubOffset_ + extra;
  // Layer 0 lies right at the hub offset, not a step above it.
  krImpellerLayerInfo info = Describe(layer * step + offset, shroudOffset_, 0);
  info.upperHubOffset = (layer + 1) * step + offset;
  // Counted from the highest layer, which is a first cut: of 4 layers, 3 and 1 are first cuts, 2
  // and 0 second ones.
  info.isSecondCut = (count - layer - 1) % 2 == 1;
  info.isHelixStart = krImpellerParamsHelper::IsHelical(params_) && layer == count - 1;
  info.isHelixEnd = krImpellerParamsHelper::IsHelical(params_) && layer == 0;
  return info;
}

krImpellerLayerInfo krImpellerLayerDescriber::DescribeBlendBetweenLayer(int layer, int count,
                                                                        double extra) const {
  krImpellerLayerInfo info =
      Describe(hubOffset_, shroudOffset_, (layer + extra) / count * blendRange_ + blendStart_);
  // The band is split into count parts and a layer lies at the lower end of its part. With 4
  // layers over the full band, layer 3 has 0.75 and its upper value is 1.
  info.upperBlendValue = (layer + extra + 1) / count * blendRange_ + blendStart_;
  info.isSecondCut = (count - layer - 1) % 2 == 1;
  info.isHelixStart = krImpellerParamsHelper::IsHelical(params_) && layer == count - 1;
  info.isHelixEnd = krImpellerParamsHelper::IsHelical(params_) && layer == 0;
  return info;
}

krImpellerLayerInfo krImpellerLayerDescriber::DescribeShroudOffsetLayer(int layer, int count) const {
  const double step = layers_.GetDistBetwLayers();
  // The first layer lies a full step below the shroud offset: with offset 0 and step 2, layer 0 is
  // at -2 with its upper value at 0, and layer 1 at -4.
  krImpellerLayerInfo info = Describe(hubOffset_, shroudOffset_ - (layer + 1) * step, 1);
  info.upperShroudOffset = shroudOffset_ - layer * step;
  info.isSecondCut = layer % 2 == 1;
  info.isHelixStart = krImpellerParamsHelper::IsHelical(params_) && layer == 0;
  info.isHelixEnd = krImpellerParamsHelper::IsHelical(params_) && layer == count - 1;
  return info;
}

krImpellerLayerInfo krImpellerLayerDescriber::DescribeHubOffsetTransition(int layer, int count) const {
  // Layer 3 gives 2.5 steps, midway between layers 2 and 3.
  krImpellerLayerInfo info =
      Describe((layer - 0.5) * layers_.GetDistBetwLayers() + hubOffset_, shroudOffset_, 0);
  info.transition.emplace().turnsOntoBlades = true;
  info.isSecondCut = (count - layer - 1) % 2 == 1;
  return info;
}

krImpellerLayerInfo krImpellerLayerDescriber::DescribeBlendBetweenTransition(int layer, int count) const {
  krImpellerLayerInfo info =
      Describe(hubOffset_, shroudOffset_, (layer - 0.5) / count * blendRange_ + blendStart_);
  info.transition.emplace().turnsOntoBlades = true;
  info.isSecondCut = (count - layer - 1) % 2 == 1;
  return info;
}

krImpellerLayerInfo krImpellerLayerDescriber::DescribeShroudOffsetTransition(int layer) const {
  // Layer 1 gives -1.5 steps, midway between layer 0 at -1 and layer 1 at -2.
  krImpellerLayerInfo info =
      Describe(hubOffset_, shroudOffset_ - (layer + 0.5) * layers_.GetDistBetwLayers(), 1);
  info.transition.emplace().turnsOntoBlades = true;
  info.isSecondCut = layer % 2 == 1;
  return info;
}

krImpellerLayerInfo krImpellerLayerDescriber::DescribeBlendLayer(double offset) const {
  krImpellerLayerInfo info;
  // Just one of the two offsets grows: 3 lifts the layer by 3 above the hub offset, -2 leaves it
  // there and keeps 2 off the blade.
  info.hubOffset = std::max(offset, 0.0) + hubOffset_;
  info.bladeOffset = std::max(-offset, 0.0);
  return info;
}

krImpellerLayerInfo krImpellerLayerDescriber::DescribeReferenceToolLayer(krReferenceTool tool) const {
  krImpellerLayerInfo info;
  info.lastStage = krImpellerLayerInfo::Stage::UntiltedCuts;
  info.isOfReferenceTool = true;
  info.keepsCutsWhole = true;
  info.hubOffset = hubOffset_;
  if (tool == krReferenceTool::OnBlade) {
    info.hubOffset = research::kRefHubOffsetOnBlade.Get(params_, hubOffset_);
    // Turned round like the layers' percents: 25 gives a blend value of 0.75.
    info.blendValue = 1 - 0.01 * research::kRefEndPercentOnBlade.Get(params_);
  } else if (tool == krReferenceTool::OnHub) {
    info.bladeOffset = research::kRefBladeOffsetOnHub.Get(params_);
  }
  return info;
}

}  // namespace RotConfSpace
