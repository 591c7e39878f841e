/*
 * Builds all layers of an impeller job, from the wheel's geometry to tilted and trimmed cuts.
 * Create prepares the wheel, counts the layers and makes one coarse layer for the measurements the
 * others rely on; then CreateLayers picks the way that fits the job's pattern. Hub, blended and
 * shroud layers are drawn one after another from a numbered series and stored with the highest
 * first, the order in which they are machined. Tilting, warnings and trimming follow in that order
 * on the finished list. Jobs that put out swarf passes leave early with paths instead of layers.
 */
#include "toolpathstrategies/multiblade/layers/krimpellermultilayercreator.h"

#include <algorithm>
#include <iterator>

#include "mathdef/krangles.h"
#include "mathdef/lengthtext.h"
#include "params/kr5axparams.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpellerparams.h"
#include "params/researchswitches.h"
#include "platform/os/messagebox.h"
#include "toolpathstrategies/multiblade/cuts/findlostways.h"
#include "toolpathstrategies/multiblade/finishing/kranglechangeensurer.h"
#include "toolpathstrategies/multiblade/layers/contactbasedlayers.h"
#include "toolpathstrategies/multiblade/layers/krblendlayers.h"
#include "toolpathstrategies/multiblade/layers/krlayerhostdata.h"
#include "toolpathstrategies/multiblade/layers/krswarfways.h"
#include "toolpathstrategies/multiblade/layers/preparewheel.h"
#include "toolpathstrategies/multiblade/layers/trimlayers.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/krslicesampler.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"

namespace RotConfSpace {

namespace {

using Helper = krImpellerParamsHelper;

// Where tools found no free direction, cuts were taken apart. Places that lie no farther from other cuts than
// half the distance of two are as smooth as those between them. Without any cuts the path is empty, which is
// told anyway.
void WarnOfUncutPlaces(const krMultiLayerRotConfSpace::Layers& layers, double spacing, double toolRadius,
                       measures::krUnitsFactory::Units units) {
  // Cuts shorter than planned by up to a tool radius count as complete, which spares the costlier
  // search below for most small gaps.
  const auto isShorter = [&](const auto& layer) {
    return layer->GetBlades().MeasureLength() < layer->plan.length - toolRadius;
  };
  if (std::ranges::none_of(layers, isShorter)) return;
  krBallWays made;
  for (const auto& layer : layers) std::ranges::move(layer->GetBlades().GetWays(), std::back_inserter(made));
  // With a tool radius of 4 the reach stays between 0.5 and 4: a spacing of 3 gives 1.5, one of
  // 0.2 gives 0.5 and one of 12 gives 4.
  const double reach = std::clamp(spacing / 2, toolRadius / 8, toolRadius);
  krLostWays lost;
  // Leaves its result in lost. As the search stops at the first layer that qualifies, lost still
  // belongs to that layer afterwards, and the warning names just this one place.
  const auto hasLost = [&](const auto& layer) {
    if (!isShorter(layer)) return false;
    lost = FindLostWays(layer->plan.ways, made, reach);
    return lost.length > toolRadius;
  };
  if (made.empty()) return;
  const auto found = std::ranges::find_if(layers, hasLost);
  if (found == layers.end()) return;
  // If no blade point is found, the middle of the lost way itself is shown.
  const auto place = (*found)->contactAndNormalFinder->FindNearestBladePoint(*lost.middle);
  os::ShowWarning(
      L"Some places of the blades stay uncut: the tool is too short there, or finds no free direction within "
      L"the job's limits." +
      measures::GetPlaceText(place ? place : lost.middle, units).Wide());
}

void WarnOfShortFlutes() {
  os::ShowWarning(
      L"The layers lie farther apart than the tool's flutes are long: its shank runs into what stands "
      L"between them.");
}

}  // namespace

// The wheel and the progression are not filled yet. Create must do so before maker_ makes its
// first layer.
krImpellerMultiLayerCreator::krImpellerMultiLayerCreator(
    const kr5axParams& params, const kr5axGeoSet& geoSet, const C5AxisTool& tool,
    const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress,
    krOnTheFly5axDataHandler& onTheFlyDataHandler, krOnTheFly5axData& onTheFlyData,
    const misc::krAutoPointer<krTiltCache>& tiltCache)
    : task_(params, geoSet, tool),
      onTheFlyDataHandler_(onTheFlyDataHandler),
      onTheFlyData_(onTheFlyData),
      progress_(progress),
      describer_(params),
      maker_({task_, wheel_, progression_, progress_, onTheFlyData, tiltCache}) {}

// The steps build on each other: counting needs the prepared wheel, and the whole sectors and
// blade rulings are found only after the size is known from the first layer. The result is empty
// if the exchange with the host or the setup of variable offsets fails.
misc::krAutoPointer<krMultiLayerRotConfSpace> krImpellerMultiLayerCreator::Create() {
  wheel_ = PrepareWheel(task_, progress_.GetSetupProgress());
  progression_ = CountLayers(task_, wheel_);
  krImpellerLayerInfo info;
  // This layer serves only for the impeller's size and the contact finder and isn't added to the
  // layers, so it is coarse and goes no further than the rays.
  info.lastStage = krImpellerLayerInfo::Stage::Rays;
  info.isCoarse = true;
  const Layer first = maker_.CreateLayer(info);
  wheel_.size = first->GetImpellerSize();
  wheel_.sectors.whole = CountWholeSectors(wheel_);
  if (Helper::IsSwarfTilt(task_.params) && !Helper::IsOutputSwarfPass(task_.params))
    wheel_.bladeRulings = krSwarfWays(task_, wheel_, progression_).FindAllRulings();

  auto space = misc::MakeAutoPointer<krMultiLayerRotConfSpace>();
  // Swarf paths are complete by themselves, so no layers are created, tilted or trimmed for them.
  if (Helper::IsOutputSwarfPass(task_.params)) {
    space->SetSwarfPaths(krSwarfWays(task_, wheel_, progression_).FindPaths(progress_));
    return space;
  }
  space->SetContactAndNormalFinder(first->contactAndNormalFinder);
  krLayerHostData host(task_, wheel_, maker_, onTheFlyDataHandler_, onTheFlyData_);
  if (!host.ExchangeTiltDataWithHost() || !host.SetupVariableOffsets(*space)) return {};
  CreateLayers(space->GetRcs());
  if (Helper::IsTiltLater(task_.params) && !Helper::IsSkipTilt(task_.params)) TiltLayers(space->GetRcs());
  // Comes before trimming, so that planned lengths are compared with the cuts as they were made
  // and not with what trimming leaves.
  WarnOfRests(space->GetRcs());
  TrimLayers(krLayerCoverageSettings(task_.params), space->GetRcs());
  task_.visualizer->Show();
  return space;
}

void krImpellerMultiLayerCreator::CreateLayers(Layers& layers) {
  krBlendLayers blends(task_, wheel_, describer_, maker_);
  // Must come before any layer is described, as a raised hub only affects later descriptions. The
  // number of layers has been counted already and doesn't change.
  if (!Helper::IsBlendFinish(task_.params)) ClearFeetOfFillets(blends);
  // Tested ahead of the general blend finish, so that the new kind wins where both hold. In the
  // same way contact based slicing is tested ahead of plain blended layers below. If no case fits,
  // the list stays empty.
  if (Helper::IsNewBlendFinish(task_.params)) {
    blends.CreateNewBlendFinishLayers(layers);
  } else if (Helper::IsBlendFinish(task_.params)) {
    blends.CreateBlendFinishLayers(layers);
  } else if (Helper::IsHubFinish(task_.params) || Helper::IsOffsetFromHub(task_.params)) {
    CreateHubLayers(layers);
  } else if (Helper::IsBlendBetweenHubAndShroud(task_.params) &&
             Helper::IsContactBasedSlicing(task_.params)) {
    CreateContactBasedLayers(task_, wheel_, progression_, describer_, maker_, layers);
  } else if (Helper::IsBlendBetweenHubAndShroud(task_.params)) {
    CreateBlendBetweenLayers(layers);
  } else if (Helper::IsOffsetFromShroud(task_.params)) {
    CreateShroudLayers(layers);
  }
}

// A ball that just fits into a fillet passes over its first facets at a very flat angle. Kept off by these,
// it would leave twenty times as much on the flank as they stand out: by a tolerance, or by what facets of 8
// degrees do. So it finishes blades that much higher.
void krImpellerMultiLayerCreator::ClearFeetOfFillets(krBlendLayers& blends) {
  const bool isBall = task_.ball.cornerOffset == 0 && !task_.ball.IsBarrel();
  if (!isBall || Helper::NeedRoughAreas(task_.params) || Helper::IsContactBasedSlicing(task_.params)) return;
  const double radius = task_.ball.GetRadius();
  // Only a fillet within a tenth of the ball's radius counts as fitting: for radius 8, from 7.2 to
  // 8.8. Facets of 8 degrees stand out by 1 - cos 4° = 0.0024 of the radius, about 1/400, so that
  // ball is raised by 0.02, or by the tolerance if that is larger.
  if (std::abs(blends.MeasureFilletRadius() - radius) < 0.1 * radius)
    describer_.RaiseHub(std::max(task_.params.GetCutTolerance(), radius / 400));
}

void krImpellerMultiLayerCreator::WarnOfRests(const Layers& layers) const {
  // Of channels, only their finished cuts tell what is left.
  if (!Helper::NeedRoughAreas(task_.params)) {
    // Neighbouring cuts lie a stepover apart in blend finishing, otherwise a layer distance.
    const double spacing = Helper::IsBlendFinish(task_.params)
                               ? task_.impellerParams.GetBlendFinishParams().GetStepover()
                               : progression_.layerDistance;
    WarnOfUncutPlaces(layers, spacing, task_.tool.GetDiameter() / 2, task_.params.GetUnits());
  } else if (progression_.layerCount > 1 &&
             progression_.layerDistance >
                 task_.tool.GetTool()->GetFluteLength() + task_.params.GetCutTolerance()) {
    // Another job may have cut what stands above a single layer.
    WarnOfShortFlutes();
  }
}

// Slices are sampled across all layers first, since blade cuts share them with their neighbours;
// rough areas are then tilted layer by layer. The limit on angle changes comes last, so that it
// applies to the cuts that filtering leaves.
void krImpellerMultiLayerCreator::TiltLayers(Layers& layers) const {
  krSliceSampler::Range range;
  range.start = research::kTiltRangeStart.Get(task_.params);
  range.end = research::kTiltRangeEnd.Get(task_.params);
  range.between = research::kIntermediate.Get(task_.params);
  range.clearance = research::kAdditionalClearance.Get(task_.params) * mathdef::kDegToRad;
  krSliceSampler(layers, Helper::IsHelical(task_.params)).Sample(range);
  for (const Layer& layer : layers) {
    // Channels have no slices in common with the layers above and below.
    if (layer->tilter && !layer->GetRoughAreas().empty()) layer->tilter->Do(*layer);
    layer->GetBlades().Filter();
    layer->GetRoughAreas().Filter();
    krAngleChangeEnsurer(task_.params.GetMaxAngleChange() * mathdef::kDegToRad).Do(*layer);
  }
}

// Levels between the layers, for final cuts along the walls. A helix is one cut along them already.
int krImpellerMultiLayerCreator::GetFinalCutLevels() const {
  if (!Helper::IsFinalCutAlongWall(task_.params) || Helper::IsHelical(task_.params)) return 0;
  // Must not be negative: callers divide by levels + 1, which would be 0 for -1.
  return std::max(0, Helper::GetFinalCutShiftedLevels(task_.params));
}

// Above the blades' tips a level meets nothing, which would count as the end of what is to be cut.
void krImpellerMultiLayerCreator::AddFinalCutLevels(int count, krLayerMaker::Series& series,
                                                    Layers& layers) const {
  for (int level = 0; level < count; ++level) {
    // The series hands out layers strictly by number, so a level must be taken from it even if it
    // is then dropped. Otherwise the next layer would be mistaken for a level.
    const Layer shifted = series.Next();
    if (!shifted->HasIntersections()) continue;
    shifted->isFinalCutLayer = true;
    layers.insert(layers.begin(), shifted);
  }
}

void krImpellerMultiLayerCreator::CreateHubLayers(Layers& layers) {
  const int count = progression_.layerCount;
  const int levels = Helper::GetFinalCutOutputType(task_.params) != 2 ? GetFinalCutLevels() : 0;
  const double distance = task_.impellerParams.GetMachLayerDefParams().GetDistBetwLayers();
  maker_.SetLayerCount(count * (levels + 1), 4);
  krLayerMaker::Series series(maker_, count * (levels + 1), [&](int number) {
    // Each layer is followed in the series by its levels. With 2 levels and distance 3, number 0
    // is layer 0 itself, 1 and 2 are its levels at 0 and 1.5 above it, and 3 is layer 1. Level -1
    // stands for the layer itself, so without levels the division by levels isn't reached.
    const int i = number / (levels + 1), level = number % (levels + 1) - 1;
    if (level < 0) return describer_.DescribeHubOffsetLayer(i, count);
    const double extra = level * distance / levels + Helper::GetFinalCutHeightOffset(task_.params);
    return describer_.DescribeHubOffsetLayer(i, count, extra);
  });
  for (int i = 0; i < count; ++i) {
    const Layer layer = series.Next();
    // A layer that meets nothing lies above the blades, and so would all higher ones. The list may
    // therefore hold fewer layers than were counted.
    if (!layer->HasIntersections()) break;
    AddFinalCutLevels(levels, series, layers);
    // Put in front after its levels, so the layer is cut before them, and both before everything
    // lower.
    layers.insert(layers.begin(), layer);
  }
  // Taken from the layers made, not from the count. A helix has no levels between, so place i in
  // the list holds layer top - i: with 4 layers made, place 1 is layer 2, and the transition to it
  // is described from layer 3, at 2.5 steps.
  const int top = static_cast<int>(layers.size()) - 1;
  maker_.ConnectHelix([&](int i) { return describer_.DescribeHubOffsetLayer(top - i, count); },
                      [&](int i) { return describer_.DescribeHubOffsetTransition(top - i + 1, count); },
                      layers);
}

void krImpellerMultiLayerCreator::CreateBlendBetweenLayers(Layers& layers) {
  const int count = progression_.layerCount;
  const int levels = GetFinalCutLevels();
  maker_.SetLayerCount(count * (levels + 1), 5);
  krLayerMaker::Series series(maker_, count * (levels + 1), [&](int number) {
    // Here the levels come before their layer: with 2 levels, numbers 0 and 1 are shifted by 0 and
    // 0.5 layers, and 2 is the layer itself. Without levels each number is a layer, and nothing is
    // divided by 0.
    const int i = number / (levels + 1), level = number % (levels + 1);
    if (level == levels) return describer_.DescribeBlendBetweenLayer(i, count);
    // Blended layers are shifted in layers, not in mm, so the height offset is converted: 0.5 mm
    // of a height of 20 with 8 layers is 0.2 layers.
    const double extra = static_cast<double>(level) / levels +
                         Helper::GetFinalCutHeightOffset(task_.params) / wheel_.hubDistance.max * count;
    return describer_.DescribeBlendBetweenLayer(i, count, extra);
  });
  for (int i = 0; i < count; ++i) {
    AddFinalCutLevels(levels, series, layers);
    // Unlike hub layers, each one is kept, even if it meets nothing, so count - 1 - i below is the
    // layer at place i.
    layers.insert(layers.begin(), series.Next());
  }
  maker_.ConnectHelix([&](int i) { return describer_.DescribeBlendBetweenLayer(count - 1 - i, count); },
                      [&](int i) { return describer_.DescribeBlendBetweenTransition(count - i, count); },
                      layers);
}

void krImpellerMultiLayerCreator::CreateShroudLayers(Layers& layers) {
  const int count = progression_.layerCount;
  maker_.SetLayerCount(count, 4);
  krLayerMaker::Series series(maker_, count,
                              [&](int i) { return describer_.DescribeShroudOffsetLayer(i, count); });
  for (int i = 0; i < count; ++i) {
    // Numbers count down from the shroud, so appending already puts the highest layer first, and a
    // layer's place is its number.
    layers.push_back(series.Next());
    // Once a layer has cuts on the hub only, deeper ones have nothing more to add. This last one
    // is kept, as it finishes the hub.
    if (layers.back()->HasHubCutsOnly()) break;
  }
  maker_.ConnectHelix([&](int i) { return describer_.DescribeShroudOffsetLayer(i, count); },
                      [&](int i) { return describer_.DescribeShroudOffsetTransition(i); }, layers);
}

}  // namespace RotConfSpace
