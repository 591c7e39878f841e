#include "toolpathstrategies/multiblade/layers/krlayermaker.h"

#include <algorithm>

#include "mathdef/krangles.h"
#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"
#include "params/kr5axparams.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/cuts/krlayerturns.h"
#include "toolpathstrategies/multiblade/finishing/kranglechangeensurer.h"
#include "toolpathstrategies/multiblade/layers/helicaltransitions.h"
#include "toolpathstrategies/multiblade/layers/krimpellerlayercreator.h"
#include "toolpathstrategies/multiblade/tilting/krrecentmaps.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;

namespace {

// Layers that are only measured may be off by this many times the cut tolerance.
constexpr double kCoarse = 10;

}  // namespace

krLayerMaker::krLayerMaker(const krImpellerTask& task, const krPreparedWheel& wheel,
                           krMultiLayerRotConfSpaceCreator& progress, krOnTheFly5axData& onTheFlyData,
                           const misc::krAutoPointer<krTiltCache>& tiltCache)
    : task_(task),
      wheel_(wheel),
      progress_(progress),
      onTheFlyData_(onTheFlyData),
      tiltCache_(tiltCache),
      recentMaps_(std::make_shared<krRecentMaps>()),
      pointDistributionData_(
          misc::MakeAutoPointer<std::vector<misc::krAutoPointer<krBladePointDistributionData>>>()) {}

krLayerMaker::Layer krLayerMaker::CreateLayer(const krImpellerLayerInfo& info,
                                              const krLayerMeasuring& measuring) {
  krImpellerLayerInfo layerInfo = info;
  // What is cut keeps clear of the blades between its points, too. A reference tool would touch fillets that
  // it nearly fits into at their foot.
  layerInfo.extraBladeOffset =
      measuring.referenceTool == krReferenceTool::None ? 0.5 * task_.params.GetCutTolerance() : 0;
  layerInfo.SetPointDistributionData(pointDistributionData_);
  layerInfo.isAdaptive = Helper::IsAdaptive(task_.params);
  layerInfo.depth = wheel_.progression.layerDistance;
  Layer layer = RunLayerCreator(layerInfo, measuring);
  if (Helper::IsAdaptivePreFinish(task_.params) && !measuring.isCoarse) {
    layerInfo.isAdaptive = false;
    layerInfo.isAdaptivePreFinish = true;
    const Layer walls = RunLayerCreator(layerInfo, measuring);
    std::swap(walls->adaptivePaths, layer->adaptivePaths);
    walls->adaptivePointCreator = layer->adaptivePointCreator;
    walls->plannedLength += layer->plannedLength;
    layer = walls;
  }
  layer->layerHeight = layerInfo.depth;
  return layer;
}

krLayerMaker::Layer krLayerMaker::RunLayerCreator(const krImpellerLayerInfo& info,
                                                  const krLayerMeasuring& measuring) {
  krImpellerLayerCreatorParams params(task_.params.GetUnits());
  params.SetCalcTol(task_.params.GetCutTolerance() * (measuring.isCoarse ? kCoarse : 1));
  params.SetParams(&task_.params);
  params.SetGeo(measuring.geo ? measuring.geo : wheel_.geo);
  params.SetTool(task_.tool.GetTool());
  params.SetCylCoordSpace(wheel_.cylCoordSpace);
  params.SetVr(wheel_.rotator);
  if (measuring.referenceTool == krReferenceTool::None) {
    params.SetToolRadius(task_.ball.GetRadius());
    params.SetToolCenterToTipDist(task_.ball.GetCenterHeight());
    params.SetBullMinor(task_.ball.cornerRadius);
    params.SetBullMajor(task_.ball.cornerOffset);
  } else {
    const double radius = task_.GetReferenceRadius();
    params.SetToolRadius(radius);
    params.SetToolCenterToTipDist(radius);
    params.SetBullMinor(radius);
  }
  params.SetBarrel(task_.ball.centerHeight.has_value());
  params.SetMinConeAngle(task_.ball.profileAngle);
  params.SetApplyNormalChecking(research::kRemoveCutsBasedOnNormals.Get(task_.params));

  krImpellerLayerCreator::Surroundings surroundings;
  surroundings.progress = progress_.GetCreateProgress();
  surroundings.progressStep = progress_.GetProgressStep();
  surroundings.onTheFlyData = &onTheFlyData_;
  surroundings.visualizer = task_.visualizer;
  surroundings.tiltCache = tiltCache_;
  surroundings.recentMaps = recentMaps_;
  krImpellerLayerCreator creator(params, info, surroundings);
  progress_.Advance();
  return creator.Create();
}

// Drawings come one after another, too.
krLayerMaker::Series::Series(krLayerMaker& maker, int count, Describe describe)
    : maker_(maker),
      describe_(std::move(describe)),
      count_(count),
      atOnce_(maker.task_.visualizer->IsShown() ? 1 : static_cast<int>(krOpenMPParams::GetWorkerCount())) {}

krLayerMaker::Layer krLayerMaker::Series::Next() {
  if (next_ == made_.size()) MakeMore();
  const Made& made = made_[next_++];
  if (made.failure) std::rethrow_exception(made.failure);
  return made.layer;
}

void krLayerMaker::Series::MakeMore() {
  made_.assign(static_cast<size_t>(std::clamp(count_ - begun_, 1, atOnce_)), {});
  next_ = 0;
  const auto turns = std::make_shared<krLayerTurns>();
  misc::krParallelForEach({.chunkSize = 1, .sharesInnerLoops = true}, made_, [&](Made& made, size_t i) {
    try {
      krImpellerLayerInfo info = describe_(begun_ + static_cast<int>(i));
      info.turns = turns;
      info.turn = i;
      made.layer = maker_.CreateLayer(info);
    } catch (...) {
      // Perhaps nobody asks for this layer.
      made.failure = std::current_exception();
    }
    turns->End(i);
  });
  begun_ += static_cast<int>(made_.size());
}

krLayerMaker::Layer krLayerMaker::CreateTransitionLayer(krImpellerLayerInfo info, krImpellerLayer& from,
                                                        krImpellerLayer& to) {
  if (!SetReferences(from, to, info)) return {};
  const auto blade = CreateHelicalTransition(from, to, info);
  if (!blade) return {};
  info.givenBlades.push_back(blade);
  const Layer between = CreateLayer(info);
  if (!Helper::IsTiltLater(task_.params) && SpreadTurnsOfTransition(from, *between, to)) {
    for (krImpellerLayer* layer : {&from, between.Get(), &to})
      krAngleChangeEnsurer(task_.params.GetMaxAngleChange() * mathdef::kDegToRad).Do(*layer);
  }
  return between;
}

void krLayerMaker::ConnectHelix(const Describe& describe, const Describe& describeTransition,
                                Layers& layers) {
  if (!Helper::IsHelical(task_.params)) return;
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
      if (!Helper::IsBlendFinish(task_.params) && i > 1) way.ramp = ramps[i];
      if (const Layer between = CreateTransitionLayer(way, *connected.back(), *layer)) {
        between->place = (connected.back()->place + layer->place) / 2;
        connected.push_back(between);
      }
    }
    connected.push_back(layer);
  }
  layers = connected;
}

void krLayerMaker::SetLayerCount(int count, int stepsPerLayer) {
  uint64_t steps = std::max(0, count);
  if (Helper::IsHelical(task_.params) && steps > 0) steps = 2 * steps - 1;
  // Adaptive paths take longest: each channel is a step more.
  const uint64_t channels = Helper::IsAdaptive(task_.params) ? steps * wheel_.geo->separateBlades.size() : 0;
  if (Helper::IsAdaptivePreFinish(task_.params)) steps *= 2;
  progress_.SetSteps(steps);
  progress_.SetProgressStep(misc::MakeAutoPointer<krProgressStep>(steps * stepsPerLayer + channels));
}

}  // namespace RotConfSpace
