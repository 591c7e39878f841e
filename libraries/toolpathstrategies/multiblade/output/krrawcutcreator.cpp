/*
 * Creates the roughing, adaptive and blade cuts of impeller layers as passes of the engine and
 * reports what material stays behind. Layer by layer, it plans the links up to the next layer,
 * roughs the channels, checks them for gaps, and then adds adaptive paths and blade cuts. It may
 * stop early at a layer that meets no blades or can't be completed. Barrel rests, untouched
 * places, helix ends and the number of planned layers last from one layer to the next, so the
 * layers must come in order.
 */
#include "toolpathstrategies/multiblade/output/krrawcutcreator.h"

#include <algorithm>
#include <iterator>

#include "mathdef/krangles.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/output/alikeways.h"
#include "toolpathstrategies/multiblade/roughing/samplechannels.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/turnsoftips.h"
#include "toolpathstrategies/multiblade/tool/kruntouchedplaces.h"

namespace RotConfSpace {

namespace {

using Attributes = cadcam::krTPGenericAttributes;
using Point = krPlannedStock::Point;

// Without a positive feed rate, or with a research value of 0, the factor is 1, so the tool keeps
// its feed. Otherwise a research feed of 500 at a feed rate of 2000 gives 0.25.
double GetNonCuttingFeedFactor(const kr5axParams& params) {
  if (params.GetFeedRate() <= 0) return 1;
  const double factor = research::kNCFeed.Get(params) / params.GetFeedRate();
  return factor == 0 ? 1 : factor;
}

// Exactly one of the two edge marks is true, as the second is the opposite of the first. The marks
// for a direction all around need both conditions, so a slice that is open gets neither.
Attributes MakeAttributes(const krSlice& slice, int sliceIndex, int bladeIndex, int layerIndex) {
  Attributes attributes;
  const bool isAtLeadingEdge = slice.StartNearLeadingEdge();
  attributes.SetAttribute<Attributes::StartNearLeadingEdge>(isAtLeadingEdge);
  attributes.SetAttribute<Attributes::StartNearTrailingEdge>(!isAtLeadingEdge);
  attributes.SetAttribute<Attributes::AllAroundClockwise>(slice.IsAllAround() && slice.IsClockwise());
  attributes.SetAttribute<Attributes::AllAroundCounterClockwise>(slice.IsAllAround() &&
                                                                 slice.IsCounterClockwise());
  attributes.SetAttribute<Attributes::RightSide>(slice.IsRight());
  attributes.SetAttribute<Attributes::LeftSide>(slice.IsLeft());
  attributes.SetAttribute<Attributes::Incomplete>(slice.IsIncomplete());
  attributes.SetAttribute<Attributes::SliceIndex>(sliceIndex);
  attributes.SetAttribute<Attributes::BladeIndex>(bladeIndex);
  attributes.SetAttribute<Attributes::LayerIndex>(layerIndex);
  return attributes;
}

// Leaves the pass empty and ready for reuse, whether or not it was added. AddLayers relies on
// added passes having a first slice.
void AddPass(pass& layerPass, TPCuts& cuts) {
  if (!layerPass.GetSliceList().empty()) cuts.GetPassList().push_back(std::move(layerPass));
  layerPass = {};
}

// Where the cuts of the layer's channels don't come.
krLeftovers::Place FindPlaceInChannels(const krImpellerLayer& layer, const pass& made, double toolRadius) {
  // The adaptive paths have no contours yet when this is called, so their ways come straight from
  // the layer.
  krBallWays ways = layer.adaptivePaths.GetWays();
  for (const slice& cuts : made.GetSliceList()) {
    for (const auto& contour : cuts.GetContList()) {
      // Each contour gets its own way; one way for all would join the end of one contour to the
      // start of the next.
      ways.emplace_back();
      // Contours hold the tip, but the ways are those of the ball's centre, so each point goes up
      // the tool axis. With a distance of 5 and an upright axis, a tip at height 0 gives a centre
      // at height 5.
      for (const CIntersectionPoint& point : contour->points)
        ways.back().AddPoint(point.position +
                             Point(point.toolAxis) * layer.GetPointCreator()->toolCenterToTipDist);
    }
  }
  return FindUncutPlace(layer.plannedAreas, layer.positionCreator, layer.layerHeight, toolRadius, ways);
}

krCutConverter::Way FindEvenWay(const krImpellerLayer& layer, krCut& cut,
                                const krCutConverter::Options& options, bool keepsEnds) {
  const krStaticPosCreator& creator = *layer.GetPointCreator();
  // Without a retractor or a tilter the cut is followed just once, with the tilts it has.
  if (!creator.retractor || !layer.tilter) return krCutConverter::FindWay(cut, creator, options);
  krCutConverter::Way way;
  // FollowEvenly gets only the stops, while the caller also needs the rest of the way. So the
  // whole way is kept outside, and the one from the last call is returned.
  const auto follow = [&](const krCut& part) {
    way = krCutConverter::FindWay(part, creator, options);
    return way.stops;
  };
  FollowEvenly(*layer.tilter, cut, follow, keepsEnds);
  return way;
}

}  // namespace

// The links get the tool's diameter, the other members its radius. As with the angle limit, which
// is turned from degrees into radians, mixing them up would go unnoticed by the compiler. The test
// for helical cuts relies on the order of the enum values.
krRawCutCreator::krRawCutCreator(const kr5axParams& params, const krVariableOffsetter& offsetter,
                                 krTPContactInfoStash& contacts, double toolRadius)
    : params_(params),
      converter_(offsetter, &contacts, params.GetMaxAngleChange() * mathdef::kDegToRad),
      roughingCutCreator_(params, offsetter, contacts, toolRadius),
      turnsOfLinks_(params, 2 * toolRadius),
      options_{.nonCuttingFeedFactor = GetNonCuttingFeedFactor(params)},
      toolRadius_(toolRadius),
      maxAngleChange_(params.GetMaxAngleChange() * mathdef::kDegToRad),
      isHelical_(krImpellerParamsHelper::GetImpellerParams(params).GetCutParams().GetCutDirection() >=
                 krImpellerCutParams::CutDirection::CdHelicalStartFromLeadingEdge) {}

void krRawCutCreator::AddSwarfPaths(const krMultiLayerRotConfSpace::SwarfPaths& paths, TPCuts& cuts) {
  // The converter keeps a reference to the offsetter, so this must be declared first and live as
  // long.
  const krVariableOffsetter noOffsets;
  krCutConverter converter(noOffsets, nullptr, maxAngleChange_);
  pass swarfPass;
  for (const auto& path : paths) {
    if (path.empty()) continue;
    const auto contour = misc::MakeAutoPointer<CContour>();
    for (const cc::krStaticPos& tool : path) converter.AddPosition(tool, {.isMarked = true}, *contour);
    swarfPass.GetSliceList().emplace_back().GetContList().push_back(contour);
  }
  AddPass(swarfPass, cuts);
}

krLeftovers krRawCutCreator::AddLayers(const krMultiLayerRotConfSpace::Layers& layers,
                                       interact::krUpdateHandlerExecutant& progress, TPCuts& cuts) {
  const bool avoidsIncompleteLayers =
      krImpellerParamsHelper::GetImpellerParams(params_).GetCutParams().GetRestMaterialHandlingMode() ==
      krImpellerCutParams::RestMaterialHandlingMode::RmHmAvoidIncompleteLayers;
  options_.retracts = krImpellerParamsHelper::IsAdaptive(params_);
  const bool clearsChannels = krImpellerParamsHelper::NeedRoughAreas(params_);
  // In the last layer: it mostly takes what others left above it.
  bool hasGaps = false;
  double restInChannels = 0, allowedBesideBarrel = 0;
  bool meetsBlades = false, endsEarly = false;
  krLeftovers leftovers;
  // Declared outside the loop because its value afterwards tells whether the loop was left early.
  size_t i = 0;
  for (; i < layers.size(); ++i) {
    const double share = 1 / static_cast<double>(layers.size()), start = static_cast<double>(i) * share;
    const auto layerProgress =
        progress.CreateChild(L"krImpellerLayer", 0, start, std::min(1.0, start + share));
    const auto& layer = layers[i];
    if (!layer || !layer->GetPointCreator()) continue;
    if (avoidsIncompleteLayers && !layer->HasIntersections()) {
      // Above the tips there is nothing to finish. What stands there would be too deep for the layers below.
      // Of blends, the tool that cut before may have left nothing on a layer.
      const bool isBlend = krImpellerParamsHelper::IsBlendFinish(params_);
      // If layers 0 and 1 meet no blades, a job that only finishes skips them and starts at layer
      // 2. One that clears channels stops at layer 0, with meetsBlades still false, which is
      // reported below as BeforeBlades. Once blades were met, such a layer ends the job, except
      // for blends.
      if ((meetsBlades && !isBlend) || clearsChannels) break;
      continue;
    }
    meetsBlades = true;
    if (const auto& barrel = layer->GetPointCreator()->barrel) {
      if (!barrelRests_) barrelRests_.emplace(*layer->GetPointCreator(), *layer->contactAndNormalFinder);
      barrelRests_->Plan(layer->plannedContacts);
      // So much stays a layer above the uppermost cut.
      allowedBesideBarrel = 2 * params_.GetCutTolerance() +
                            layer->layerHeight * layer->layerHeight / (2 * barrel->profileRadius);
    }
    // What one layer leaves may be touched on another.
    if (layer->GetPointCreator()->bladeApproach && !options_.untouched)
      options_.untouched = layer->untouchedPlaces.Get();
    pass layerPass;
    krRoughingCutCreator::Left left;
    if (clearsChannels) {
      // The turns of the links must be spread before the cuts of this layer are created.
      PlanLayers(layers, i);
      left = roughingCutCreator_.CreateRoughingCuts(*layer, static_cast<int>(i), *layerProgress, layerPass);
    }
    // A shortfall of up to a tool radius is accepted: with a planned length of 100 and a radius of
    // 5, a length of 96 is complete and one of 94 has gaps.
    hasGaps = clearsChannels && (left.hasGaps || layer->MeasureLength() < layer->plannedLength - toolRadius_);
    if (hasGaps || left.isTorn) {
      // Samples add up over the layers, whereas the place found in the channels is replaced by
      // that of the latest layer with gaps or torn cuts.
      std::ranges::move(
          SampleChannels(layer->plannedAreas, layer->positionCreator, layer->layerHeight, toolRadius_),
          std::back_inserter(leftovers.doubtful));
      // With gaps, this layer alone decides. If it is only torn, an open end found on an earlier
      // layer stays noted.
      leftovers.isOtherEndOpen = left.isOtherEndOpen || (!hasGaps && leftovers.isOtherEndOpen);
      // Has to come before blade cuts are added, as the pass now holds just the roughing cuts.
      // Later, cuts along blades would count as clearing the channels, and AddBlades may even
      // empty the pass.
      leftovers.inChannels = FindPlaceInChannels(*layer, layerPass, toolRadius_);
    }
    // Cuts that end a little early beside a clamp leave nothing, and the layer is complete. A strip beside a
    // wall, above which the blade leans over, goes with the next layer's cut. Below a hub's only layer there
    // is none that would meet what is left.
    endsEarly = avoidsIncompleteLayers && left.isTorn && left.hasWideGaps &&
                !krImpellerParamsHelper::IsHubFinish(params_);
    // Leaves before the pass is added, so the roughing cuts just made for this layer are dropped.
    // What was noted about its gaps stays in leftovers.
    if (endsEarly) break;
    // Asked before AddBlades runs. The result is used at the end only if no layer set
    // options_.untouched.
    if (clearsChannels && layer->untouchedPlaces)
      restInChannels = layer->untouchedPlaces->FindRest(layerProgress.Get(), &leftovers.belowTip);
    AddChannels(*layer, static_cast<int>(i), *layerProgress, layerPass);
    AddBlades(*layer, static_cast<int>(i), *layerProgress, layerPass, cuts);
    AddPass(layerPass, cuts);
    layerProgress->SetFraction(1);
  }
  // The loop has two ways out before its end. If it stopped at a layer without intersections after
  // blades were met, neither case holds and lastLayer keeps its initial value.
  if (endsEarly)
    leftovers.lastLayer = krLeftovers::LastLayer::BeforeIncomplete;
  else if (i < layers.size() && !meetsBlades)
    leftovers.lastLayer = krLeftovers::LastLayer::BeforeBlades;
  if (cuts.GetPassList().empty()) {
    leftovers.isAll = !krImpellerParamsHelper::IsOutputSwarfPass(params_);
  } else {
    // One mark on the first contour stands for the whole job. It can be set only now, when all
    // layers have been roughed.
    CContour& first = *cuts.GetPassList().front().GetSliceList().front().GetContList().front();
    first.SetAttribute<Attributes::LostChannels>(roughingCutCreator_.HasEmptiedAreas());
    leftovers.isInChannels = hasGaps;
    if (barrelRests_) {
      const krBarrelRests::Rest rest = barrelRests_->Find(allowedBesideBarrel);
      leftovers.besideBarrel = rest.depth;
      leftovers.besideFlank = rest.place;
      leftovers.fittingBarrel = rest.fittingWidth;
    }
    leftovers.belowFlatTip =
        options_.untouched ? options_.untouched->FindRest(&progress, &leftovers.belowTip) : restInChannels;
  }
  // Needed after an early exit, when the parts of the remaining layers were never filled.
  progress.SetFraction(1);
  return leftovers;
}

// Plans the current layer and the next one that has a point creator, each just once. The first
// call, for layer 0, plans layers 0 and 1 and sets plannedLayers_ to 2; the call for layer 1 skips
// it and plans layer 2.
void krRawCutCreator::PlanLayers(const krMultiLayerRotConfSpace::Layers& layers, size_t current) {
  bool isNext = false;
  for (size_t i = current; i < layers.size() && !isNext; ++i) {
    const auto& layer = layers[i];
    if (!layer || !layer->GetPointCreator()) continue;
    // Set before the test for planned layers, so that a next layer that is already planned ends
    // the search too. Otherwise planning would run further ahead.
    isNext = i > current;
    if (i < plannedLayers_) continue;
    turnsOfLinks_.Spread(*layer, PlanPaths(*layer));
    plannedLayers_ = i + 1;
  }
}

// Gathers all that the tool will follow on the layer: roughing paths, adaptive channels and blade
// cuts.
std::vector<krBlade> krRawCutCreator::PlanPaths(krImpellerLayer& layer) {
  std::vector<krBlade> paths = roughingCutCreator_.Plan(layer).GetPaths();
  for (const auto& channel : layer.adaptivePaths) paths.push_back(*channel);
  for (const auto& blade : layer.GetBlades()) {
    for (const auto& bladeSlice : *blade) {
      for (const auto& cut : *bladeSlice) {
        // Each cut becomes a path of its own. The slice is copied to keep its properties, and the
        // copy's list is then cut down to this one cut, so the layer's own slice stays whole. The
        // cut itself is shared.
        const auto alone = std::make_shared<krSlice>(*bladeSlice);
        alone->assign(1, cut);
        paths.emplace_back().push_back(alone);
      }
    }
  }
  return paths;
}

// Where a path was taken apart, the tool must not go straight on to the next piece.
void krRawCutCreator::AddChannels(krImpellerLayer& layer, int layerIndex,
                                  interact::krUpdateHandlerExecutant& progress, pass& layerPass) {
  layer.adaptivePaths.Filter();
  // Changes are made to a copy, since AddBlades needs options_ afterwards. The contacts there may
  // belong to the layer before.
  krCutConverter::Options options = options_;
  options.retracts = false;
  options.contacts = nullptr;
  int channelIndex = 0;
  for (const auto& channel : layer.adaptivePaths) {
    slice cuts;
    for (const auto& path : *channel) {
      Attributes attributes;
      // Adaptive channels have no blade, so the number of the channel takes the place of the
      // blade's.
      attributes.SetAttribute<Attributes::BladeIndex>(channelIndex);
      attributes.SetAttribute<Attributes::LayerIndex>(layerIndex);
      attributes.SetAttribute<Attributes::NonCutting>(path->IsNonCutting());
      for (const auto& cut : *path) {
        progress.CheckAbort();
        const auto contour = misc::MakeAutoPointer<CContour>(attributes);
        converter_.AddCut(*cut, *layer.adaptivePointCreator, options, *contour);
        cuts.GetContList().push_back(contour);
      }
    }
    layerPass.GetSliceList().push_back(std::move(cuts));
    ++channelIndex;
  }
}

void krRawCutCreator::AddBlades(krImpellerLayer& layer, int layerIndex,
                                interact::krUpdateHandlerExecutant& progress, pass& layerPass, TPCuts& cuts) {
  layer.GetBlades().Filter();
  // These options must be complete before FindWays calls back, as the callback passes them on.
  options_.contacts = layer.contactAndNormalFinder.Get();
  options_.isHelix = isHelical_;
  const auto ways = FindWays(layer, params_.GetCutTolerance(), [&](krCut& cut) {
    progress.CheckAbort();
    cut.SetHeights();
    return FindEvenWay(layer, cut, options_, isHelical_);
  });
  int bladeIndex = 0;
  for (const auto& blade : layer.GetBlades()) {
    int sliceIndex = 0;
    for (const auto& bladeSlice : *blade) {
      const Attributes attributes = MakeAttributes(*bladeSlice, sliceIndex++, bladeIndex, layerIndex);
      for (const auto& cut : *bladeSlice) {
        const krStaticPosCreator& creator = *layer.GetPointCreator();
        misc::krAutoPointer<CContour> contour = FindHelix(*cut, creator, cuts);
        const krFreeStretches free = LeaveOutNarrowPlaces(ways.at(cut.get()).stops, layer);
        // Without its start, the cut would be joined to the helix across the narrow place, so it
        // begins a new contour.
        if (!free.hasStart) contour = {};
        for (const auto& stops : free.stretches) {
          if (!contour) {
            contour = misc::MakeAutoPointer<CContour>(attributes);
            layerPass.GetSliceList().emplace_back().GetContList().push_back(contour);
          }
          converter_.AddWay({stops}, creator.toolCenterToTipDist, options_, *contour);
          // Clearing the pointer makes the next stretch open its own contour, so the tool isn't
          // led through the narrow place between them. After the last stretch it stays, for the
          // end noted below.
          if (&stops != &free.stretches.back()) contour = {};
        }
        if (isHelical_ && free.hasEnd)
          cutEnds_[contour.Get()] = CreateToolTipFrame(creator, *cut->back()).point;
        // The pass is closed here, and later cuts of the layer go into a new one. From then on
        // FindHelix can see its contours, as it looks only at passes in the output.
        if (!cut->isEndComplete) AddPass(layerPass, cuts);
      }
    }
    ++bladeIndex;
  }
}

// Only barrels touch two blades at once.
krFreeStretches krRawCutCreator::LeaveOutNarrowPlaces(const std::vector<krToolStop>& stops,
                                                      const krImpellerLayer& layer) {
  // Other tools keep the whole way as one stretch. With barrels, only the stretches left over
  // count as touched, so stops in narrow places never reach the rests.
  if (!barrelRests_) return {{stops}};
  const krStaticPosCreator& tool = *layer.GetPointCreator();
  krFreeStretches free =
      FindFreeStretches(stops, *tool.retractor, 2 * tool.barrel->widestHeight, tool.barrel->ballRadius);
  for (const auto& stretch : free.stretches) barrelRests_->AddStops(stretch);
  return free;
}

// Helical cuts go on in the next layer, each round its blade.
misc::krAutoPointer<CContour> krRawCutCreator::FindHelix(const krCut& cut, const krStaticPosCreator& creator,
                                                         TPCuts& cuts) const {
  // A cut that lacks its true start can't continue a helix, and on the first layer there may be no
  // pass to search.
  if (!isHelical_ || !cut.isStartComplete || cuts.GetPassList().empty()) return {};
  const cc::krStaticPos start = CreateToolTipFrame(creator, *cut.front());
  for (slice& earlier : cuts.GetPassList().back().GetSliceList()) {
    const auto& contour = earlier.GetContList().back();
    const auto end = cutEnds_.find(contour.Get());
    // Compares tip frames on both sides, not the stops of the tool. A distance equal to the
    // tolerance still matches.
    if (end != cutEnds_.end() && Distance(end->second, start.point) <= params_.GetCutTolerance())
      return contour;
  }
  return {};
}

// At each point the motion is the mean of the directions from the point before and to the one
// after. Both are normalized first, so a long segment doesn't outweigh a short one.
void MarkSteepContours(TPCuts& cuts, double minLeadAngle) {
  using Point = CIntersectionPoint::Point;
  const auto getDirection = [](const Point& way) { return way == Point() ? way : way.Normalized(); };
  const auto isSteep = [&](const std::vector<CIntersectionPoint>& points, size_t i) {
    const Point& p = points[i].position;
    // At the first point this difference is zero, as the next one is at the last point, so there
    // the single neighbour decides.
    const Point before = p - points[i == 0 ? 0 : i - 1].position;
    const Point after = points[std::min(i + 1, points.size() - 1)].position - p;
    const Point direction = getDirection(getDirection(before) + getDirection(after));
    // With a limit of 15 degrees, an axis 170 degrees from the motion leaves 10 and is steep; one
    // at right angles leaves 90 and isn't.
    return minLeadAngle > mathdef::kPi - mathdef::SafeAcos(direction.Dot(Point(points[i].toolAxis)));
  };
  ForEachContour(cuts, [&](CContour& contour) {
    for (size_t i = 0; i < contour.points.size(); ++i) {
      // One steep point is enough to mark the contour, so the rest needn't be looked at.
      if (isSteep(contour.points, i)) return contour.SetAttribute<Attributes::LeansBack>(true);
    }
  });
}

}  // namespace RotConfSpace
