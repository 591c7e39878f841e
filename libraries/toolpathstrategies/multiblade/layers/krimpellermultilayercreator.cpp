#include "toolpathstrategies/multiblade/layers/krimpellermultilayercreator.h"

#include <algorithm>
#include <iterator>

#include "mathdef/krangles.h"
#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"
#include "params/kr5axparams.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpellerparams.h"
#include "params/researchswitches.h"
#include "platform/os/messagebox.h"
#include "toolpathstrategies/multiblade/cuts/krlayerturns.h"
#include "toolpathstrategies/multiblade/finishing/kranglechangeensurer.h"
#include "toolpathstrategies/multiblade/layers/helicaltransitions.h"
#include "toolpathstrategies/multiblade/layers/krimpellerlayercreator.h"
#include "toolpathstrategies/multiblade/layers/trimlayers.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/krrecentmaps.h"
#include "toolpathstrategies/multiblade/tilting/krslicesampler.h"

namespace RotConfSpace {

namespace {

using Helper = krImpellerParamsHelper;

// Layers that are only measured may be off by this many times the cut tolerance.
constexpr double kCoarse = 10;

// What barrels need, which cut with their flank.
bool LaysToolsAlongBlades(const kr5axParams& params) {
  return !Helper::NeedRoughAreas(params) && !Helper::IsBlendFinish(params) &&
         !Helper::IsOutputSwarfPass(params) && Helper::IsNewTilt(params) && !Helper::IsTiltLater(params) &&
         !Helper::IsSkipTilt(params);
}

// Where tools found no free direction, cuts were taken apart. Places that lie no farther from other cuts than
// half the distance of two are as smooth as those between them. Without any cuts the path is empty, which is
// told anyway.
void WarnOfUncutPlaces(const krMultiLayerRotConfSpace::Layers& layers, double spacing, double toolRadius) {
  const auto isShorter = [&](const auto& layer) {
    return layer->GetBlades().MeasureLength() < layer->plannedLength - toolRadius;
  };
  if (std::ranges::none_of(layers, isShorter)) return;
  krBallWays made;
  for (const auto& layer : layers) std::ranges::move(layer->GetBlades().GetWays(), std::back_inserter(made));
  const double reach = std::clamp(spacing / 2, toolRadius / 8, toolRadius);
  const auto hasLost = [&](const auto& layer) {
    return isShorter(layer) && MeasureLostLength(layer->plannedWays, made, reach) > toolRadius;
  };
  if (made.empty() || std::ranges::none_of(layers, hasLost)) return;
  os::ShowWarning(
      L"Some places of the blades stay uncut: the tool finds no free direction there within the job's "
      L"limits.");
}

void WarnOfShortFlutes() {
  os::ShowWarning(
      L"The layers lie farther apart than the tool's flutes are long: its shank runs into what stands "
      L"between them.");
}

}  // namespace

krImpellerMultiLayerCreator::krImpellerMultiLayerCreator(
    const kr5axParams& params, const kr5axGeoSet& geoSet, const C5AxisTool& tool,
    const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress,
    krOnTheFly5axDataHandler& onTheFlyDataHandler, krOnTheFly5axData& onTheFlyData,
    const misc::krAutoPointer<krTiltCache>& tiltCache)
    : params_(params),
      impellerParams_(Helper::GetImpellerParams(params)),
      geoSet_(geoSet),
      tool_(tool),
      onTheFlyDataHandler_(onTheFlyDataHandler),
      onTheFlyData_(onTheFlyData),
      progress_(progress),
      visualizer_(misc::MakeAutoPointer<krMultibladeDebugVisualizer>(
          research::kMultibladeDebugVisualization.Get(params))),
      tiltCache_(tiltCache),
      recentMaps_(std::make_shared<krRecentMaps>()),
      ball_(*tool.GetTool()),
      describer_(params, ball_.GetExtraShroudOffset()),
      geo_(misc::MakeAutoPointer<krRotaryConfigurationSpaceGeo>()),
      pointDistributionData_(
          misc::MakeAutoPointer<std::vector<misc::krAutoPointer<krBladePointDistributionData>>>()) {
  const bool isBarrel = ball_.centerHeight.has_value();
  if (ball_.GetRadius() == 0 || (isBarrel && !LaysToolsAlongBlades(params)))
    throw misc::krException(0, L"Unsupported tool type for multi blade parts.");
}

misc::krAutoPointer<krMultiLayerRotConfSpace> krImpellerMultiLayerCreator::Create() {
  Setup();
  auto space = misc::MakeAutoPointer<krMultiLayerRotConfSpace>();
  if (Helper::IsOutputSwarfPass(params_)) {
    space->SetSwarfPaths(swarfPaths_);
    return space;
  }
  space->SetContactAndNormalFinder(contactAndNormalFinder_);
  if (!ExchangeTiltDataWithHost() || !SetupVariableOffsets(*space)) return {};
  ClearFeetOfFillets();
  if (Helper::IsNewBlendFinish(params_)) {
    CreateNewBlendFinishLayers(space->GetRcs());
  } else if (Helper::IsBlendFinish(params_)) {
    CreateBlendFinishLayers(space->GetRcs());
  } else if (Helper::IsHubFinish(params_) || Helper::IsOffsetFromHub(params_)) {
    CreateHubLayers(space->GetRcs());
  } else if (Helper::IsBlendBetweenHubAndShroud(params_) && Helper::IsContactBasedSlicing(params_)) {
    CreateContactBasedLayers(space->GetRcs());
  } else if (Helper::IsBlendBetweenHubAndShroud(params_)) {
    CreateBlendBetweenLayers(space->GetRcs());
  } else if (Helper::IsOffsetFromShroud(params_)) {
    CreateShroudLayers(space->GetRcs());
  }
  if (Helper::IsTiltLater(params_) && !Helper::IsSkipTilt(params_)) TiltLayers(space->GetRcs());
  // Of channels, only their finished cuts tell what is left.
  if (!Helper::NeedRoughAreas(params_)) {
    const double spacing = Helper::IsBlendFinish(params_)
                               ? impellerParams_.GetBlendFinishParams().GetStepover()
                               : progression_.layerDistance;
    WarnOfUncutPlaces(space->GetRcs(), spacing, tool_.GetDiameter() / 2);
  } else if (progression_.layerCount > 1 &&
             progression_.layerDistance > tool_.GetTool()->GetFluteLength() + params_.GetCutTolerance()) {
    // Another job may have cut what stands above a single layer.
    WarnOfShortFlutes();
  }
  TrimLayers(krLayerCoverageSettings(params_), space->GetRcs());
  visualizer_->Show();
  return space;
}

// A ball that just fits into a fillet passes over its first facets at a very flat angle. Kept off by these,
// it would leave twenty times as much on the flank as they stand out: by a tolerance, or by what facets of 8
// degrees do. So it finishes blades that much higher.
void krImpellerMultiLayerCreator::ClearFeetOfFillets() {
  const bool isBall = ball_.cornerOffset == 0 && !ball_.centerHeight;
  if (!isBall || Helper::NeedRoughAreas(params_) || Helper::IsBlendFinish(params_) ||
      Helper::IsContactBasedSlicing(params_))
    return;
  const double radius = ball_.GetRadius();
  if (std::abs(GetFilletRadius(*CreateCornerLayer()) - radius) < 0.1 * radius)
    describer_.RaiseHub(std::max(params_.GetCutTolerance(), radius / 400));
}

void krImpellerMultiLayerCreator::TiltLayers(Layers& layers) const {
  krSliceSampler::Range range;
  range.start = research::kTiltRangeStart.Get(params_);
  range.end = research::kTiltRangeEnd.Get(params_);
  range.between = research::kIntermediate.Get(params_);
  range.clearance = research::kAdditionalClearance.Get(params_) * mathdef::kDegToRad;
  krSliceSampler(layers, Helper::IsHelical(params_)).Sample(range);
  for (const Layer& layer : layers) {
    // Channels have no slices in common with the layers above and below.
    if (layer->tilter && !layer->GetRoughAreas().empty()) layer->tilter->Do(*layer);
    layer->GetBlades().Filter();
    layer->GetRoughAreas().Filter();
    krAngleChangeEnsurer(params_.GetMaxAngleChange() * mathdef::kDegToRad).Do(*layer);
  }
}

krImpellerMultiLayerCreator::Layer krImpellerMultiLayerCreator::CreateLayer(const krImpellerLayerInfo& info,
                                                                            bool isCoarse,
                                                                            krReferenceTool referenceTool) {
  krImpellerLayerInfo layerInfo = info;
  // What is cut keeps clear of the blades between its points, too. A reference tool would touch fillets that
  // it nearly fits into at their foot.
  layerInfo.extraBladeOffset = referenceTool == krReferenceTool::None ? 0.5 * params_.GetCutTolerance() : 0;
  layerInfo.SetPointDistributionData(pointDistributionData_);
  layerInfo.isAdaptive = Helper::IsAdaptive(params_);
  layerInfo.depth = progression_.layerDistance;
  Layer layer = RunLayerCreator(layerInfo, isCoarse, referenceTool);
  if (Helper::IsAdaptivePreFinish(params_) && !isCoarse) {
    layerInfo.isAdaptive = false;
    layerInfo.isAdaptivePreFinish = true;
    const Layer walls = RunLayerCreator(layerInfo, isCoarse, referenceTool);
    std::swap(walls->adaptivePaths, layer->adaptivePaths);
    walls->adaptivePointCreator = layer->adaptivePointCreator;
    walls->plannedLength += layer->plannedLength;
    layer = walls;
  }
  layer->layerHeight = layerInfo.depth;
  return layer;
}

krImpellerMultiLayerCreator::Layer krImpellerMultiLayerCreator::RunLayerCreator(
    const krImpellerLayerInfo& info, bool isCoarse, krReferenceTool referenceTool) {
  krImpellerLayerCreatorParams params(params_.GetUnits());
  params.SetCalcTol(params_.GetCutTolerance() * (isCoarse ? kCoarse : 1));
  params.SetParams(&params_);
  const bool isMeasured = isCoarse || referenceTool != krReferenceTool::None;
  params.SetGeo(isMeasured && measuredBlade_ ? measuredBlade_ : geo_);
  params.SetTool(tool_.GetTool());
  params.SetCylCoordSpace(cylCoordSpace_);
  params.SetVr(rotator_);
  if (referenceTool == krReferenceTool::None) {
    params.SetToolRadius(ball_.GetRadius());
    params.SetToolCenterToTipDist(ball_.GetCenterHeight());
    params.SetBullMinor(ball_.cornerRadius);
    params.SetBullMajor(ball_.cornerOffset);
  } else {
    const double radius = GetReferenceRadius();
    params.SetToolRadius(radius);
    params.SetToolCenterToTipDist(radius);
    params.SetBullMinor(radius);
  }
  params.SetBarrel(ball_.centerHeight.has_value());
  params.SetMinConeAngle(ball_.profileAngle);
  params.SetApplyNormalChecking(research::kRemoveCutsBasedOnNormals.Get(params_));

  krImpellerLayerCreator::Surroundings surroundings;
  surroundings.progress = progress_.GetCreateProgress();
  surroundings.progressStep = progress_.GetProgressStep();
  surroundings.onTheFlyData = &onTheFlyData_;
  surroundings.visualizer = visualizer_;
  surroundings.tiltCache = tiltCache_;
  surroundings.recentMaps = recentMaps_;
  surroundings.likeSectorCount = likeSectorCount_;
  krImpellerLayerCreator creator(params, info, surroundings);
  progress_.Advance();
  return creator.Create();
}

// Drawings come one after another, too.
krImpellerMultiLayerCreator::LayerSeries::LayerSeries(krImpellerMultiLayerCreator& creator, int count,
                                                      Describe describe)
    : creator_(creator),
      describe_(std::move(describe)),
      count_(count),
      atOnce_(creator.visualizer_->IsShown() ? 1 : static_cast<int>(krOpenMPParams::GetWorkerCount())) {}

krImpellerMultiLayerCreator::Layer krImpellerMultiLayerCreator::LayerSeries::Next() {
  if (next_ == made_.size()) MakeMore();
  const Made& made = made_[next_++];
  if (made.failure) std::rethrow_exception(made.failure);
  return made.layer;
}

void krImpellerMultiLayerCreator::LayerSeries::MakeMore() {
  made_.assign(static_cast<size_t>(std::clamp(count_ - begun_, 1, atOnce_)), {});
  next_ = 0;
  const auto turns = std::make_shared<krLayerTurns>();
  misc::krParallelForEach({.chunkSize = 1, .sharesInnerLoops = true}, made_, [&](Made& made, size_t i) {
    try {
      krImpellerLayerInfo info = describe_(begun_ + static_cast<int>(i));
      info.turns = turns;
      info.turn = i;
      made.layer = creator_.CreateLayer(info);
    } catch (...) {
      // Perhaps nobody asks for this layer.
      made.failure = std::current_exception();
    }
    turns->End(i);
  });
  begun_ += static_cast<int>(made_.size());
}

krImpellerMultiLayerCreator::Layer krImpellerMultiLayerCreator::CreateTransitionLayer(
    krImpellerLayerInfo info, krImpellerLayer& from, krImpellerLayer& to) {
  if (!SetReferences(from, to, info)) return {};
  const auto blade = CreateHelicalTransition(from, to, info);
  if (!blade) return {};
  info.givenBlades.push_back(blade);
  const Layer between = CreateLayer(info);
  if (!Helper::IsTiltLater(params_) && SpreadTurnsOfTransition(from, *between, to)) {
    for (krImpellerLayer* layer : {&from, between.Get(), &to})
      krAngleChangeEnsurer(params_.GetMaxAngleChange() * mathdef::kDegToRad).Do(*layer);
  }
  return between;
}

void krImpellerMultiLayerCreator::ConnectHelix(const Describe& describe, const Describe& describeTransition,
                                               Layers& layers) {
  if (!Helper::IsHelical(params_)) return;
  std::vector<bool> hasCuts{false};  // with one more at both ends
  for (const Layer& layer : layers) hasCuts.push_back(layer->GetBlades().MeasureLength() > 0);
  hasCuts.push_back(false);
  const auto ramps = PlaceRamps(layers);
  Layers connected;
  for (size_t i = 0; i < layers.size(); ++i) {
    krImpellerLayerInfo info = describe(static_cast<int>(i));
    const bool continues = !info.isHelixStart, isWhole = info.isHelixStart || info.isHelixEnd;
    info.isHelixStart |= !hasCuts[i];
    info.isHelixEnd |= !hasCuts[i + 2];
    Layer layer = layers[i];
    if (hasCuts[i + 1] && !isWhole && (info.isHelixStart || info.isHelixEnd)) {
      info.isHelixCorner = false;
      layer = CreateLayer(info);
      layer->place = layers[i]->place;
    }
    if (i > 0 && continues) {
      progress_.SetExpectedLayers(layers.size() - i);
      krImpellerLayerInfo way = describeTransition(static_cast<int>(i));
      // Blends go over to the hub half way, and their rounds are alike. The topmost turn may only run round
      // the blade's tip, where tools lean otherwise: a short way down would turn them too fast.
      if (!Helper::IsBlendFinish(params_) && i > 1) way.ramp = ramps[i];
      if (const Layer between = CreateTransitionLayer(way, *connected.back(), *layer)) {
        between->place = (connected.back()->place + layer->place) / 2;
        connected.push_back(between);
      }
    }
    connected.push_back(layer);
  }
  layers = connected;
}

// Levels between the layers, for final cuts along the walls. A helix is one cut along them already.
int krImpellerMultiLayerCreator::GetFinalCutLevels() const {
  if (!Helper::IsFinalCutAlongWall(params_) || Helper::IsHelical(params_)) return 0;
  return std::max(0, Helper::GetFinalCutShiftedLevels(params_));
}

void krImpellerMultiLayerCreator::CreateHubLayers(Layers& layers) {
  const int count = progression_.layerCount;
  const int levels =
      Helper::GetFinalCutOutputType(params_) != Helper::OtherCutsOnly ? GetFinalCutLevels() : 0;
  const double distance = impellerParams_.GetMachLayerDefParams().GetDistBetwLayers();
  SetLayerCount(count * (levels + 1), 4);
  LayerSeries series(*this, count * (levels + 1), [&](int number) {
    const int i = number / (levels + 1), level = number % (levels + 1) - 1;
    if (level < 0) return describer_.DescribeHubOffsetLayer(i, count);
    const double extra = level * distance / levels + Helper::GetFinalCutHeightOffset(params_);
    return describer_.DescribeHubOffsetLayer(i, count, extra);
  });
  for (int i = 0; i < count; ++i) {
    const Layer layer = series.Next();
    if (!layer->HasIntersections()) break;
    for (int level = 0; level < levels; ++level) {
      const Layer shifted = series.Next();
      shifted->isFinalCutLayer = true;
      layers.insert(layers.begin(), shifted);
    }
    layers.insert(layers.begin(), layer);
  }
  const int top = static_cast<int>(layers.size()) - 1;
  ConnectHelix([&](int i) { return describer_.DescribeHubOffsetLayer(top - i, count); },
               [&](int i) { return describer_.DescribeHubOffsetTransition(top - i + 1, count); }, layers);
}

void krImpellerMultiLayerCreator::CreateBlendBetweenLayers(Layers& layers) {
  const int count = progression_.layerCount;
  const int levels = GetFinalCutLevels();
  SetLayerCount(count * (levels + 1), 5);
  LayerSeries series(*this, count * (levels + 1), [&](int number) {
    const int i = number / (levels + 1), level = number % (levels + 1);
    if (level == levels) return describer_.DescribeBlendBetweenLayer(i, count);
    const double extra = static_cast<double>(level) / levels +
                         Helper::GetFinalCutHeightOffset(params_) / hubSideHeight_ * count;
    return describer_.DescribeBlendBetweenLayer(i, count, extra);
  });
  for (int i = 0; i < count; ++i) {
    for (int level = 0; level < levels; ++level) {
      const Layer shifted = series.Next();
      shifted->isFinalCutLayer = true;
      layers.insert(layers.begin(), shifted);
    }
    layers.insert(layers.begin(), series.Next());
  }
  ConnectHelix([&](int i) { return describer_.DescribeBlendBetweenLayer(count - 1 - i, count); },
               [&](int i) { return describer_.DescribeBlendBetweenTransition(count - i, count); }, layers);
}

void krImpellerMultiLayerCreator::CreateShroudLayers(Layers& layers) {
  const int count = progression_.layerCount;
  SetLayerCount(count, 4);
  LayerSeries series(*this, count, [&](int i) { return describer_.DescribeShroudOffsetLayer(i, count); });
  for (int i = 0; i < count; ++i) {
    layers.push_back(series.Next());
    if (layers.back()->HasHubCutsOnly()) break;
  }
  ConnectHelix([&](int i) { return describer_.DescribeShroudOffsetLayer(i, count); },
               [&](int i) { return describer_.DescribeShroudOffsetTransition(i); }, layers);
}

void krImpellerMultiLayerCreator::SetLayerCount(int count, int stepsPerLayer) {
  uint64_t steps = std::max(0, count);
  if (Helper::IsHelical(params_) && steps > 0) steps = 2 * steps - 1;
  // Adaptive paths take longest: each channel is a step more.
  const uint64_t channels = Helper::IsAdaptive(params_) ? steps * geo_->separateBlades.size() : 0;
  if (Helper::IsAdaptivePreFinish(params_)) steps *= 2;
  progress_.SetSteps(steps);
  progress_.SetProgressStep(misc::MakeAutoPointer<krProgressStep>(steps * stepsPerLayer + channels));
}

}  // namespace RotConfSpace
