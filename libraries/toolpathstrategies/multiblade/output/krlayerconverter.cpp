/*
 * Builds the engine's tool path from finished impeller layers: cuts become contours, contours are
 * grouped into slices, and slices into passes. A layer hands over its channel cuts first, then its
 * adaptive paths, then its blade cuts. Options, barrel rests and the ends of helical cuts are kept
 * from layer to layer, so the layers must come in cutting order, and what the tool leaves is asked
 * for after the last one. A separate step marks contours on which the tool leans against its
 * motion.
 */
#include "toolpathstrategies/multiblade/output/krlayerconverter.h"

#include <algorithm>
#include <iterator>

#include "mathdef/krangles.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/output/alikeways.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/turnsoftips.h"
#include "toolpathstrategies/multiblade/tool/kruntouchedplaces.h"

namespace RotConfSpace {

namespace {

using Attributes = cadcam::krTPGenericAttributes;

// The ratio of the research feed to the job's feed rate, such as 3000 / 1000 = 3. Without a
// positive feed rate there is nothing to divide by, and a research value of 0 would give a factor
// of 0; both cases give 1, which changes no feed.
double GetNonCuttingFeedFactor(const kr5axParams& params) {
  if (params.GetFeedRate() <= 0) return 1;
  const double factor = research::kNCFeed.Get(params) / params.GetFeedRate();
  return factor == 0 ? 1 : factor;
}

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

// Empty passes never reach the output, so each pass added here has a first slice. The reset is
// needed because callers go on filling the same object after it was moved from.
void AddPass(pass& layerPass, TPCuts& cuts) {
  if (!layerPass.GetSliceList().empty()) cuts.GetPassList().push_back(std::move(layerPass));
  layerPass = {};
}

}  // namespace

// The angle limit comes in degrees and is kept in radians. The test for helical cuts compares enum
// values, so it relies on the helical directions standing from CdHelicalStartFromLeadingEdge on,
// after all others.
krLayerConverter::krLayerConverter(const kr5axParams& params, const krVariableOffsetter& offsetter,
                                   krTPContactInfoStash& contacts)
    : params_(params),
      converter_(offsetter, &contacts, params.GetMaxAngleChange() * mathdef::kDegToRad),
      channelCutConverter_(params, offsetter, contacts),
      options_{.nonCuttingFeedFactor = GetNonCuttingFeedFactor(params)},
      maxAngleChange_(params.GetMaxAngleChange() * mathdef::kDegToRad),
      isHelical_(krImpellerParamsHelper::GetImpellerParams(params).GetCutParams().GetCutDirection() >=
                 krImpellerCutParams::CutDirection::CdHelicalStartFromLeadingEdge) {}

void krLayerConverter::AddSwarfPaths(const krMultiLayerRotConfSpace::SwarfPaths& paths, TPCuts& cuts) {
  // Must be declared before the converter, which keeps a reference to it.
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

void krLayerConverter::AddLayers(const krMultiLayerRotConfSpace::Layers& layers,
                                 interact::krUpdateHandlerExecutant& progress, TPCuts& cuts,
                                 krLeftovers& leftovers) {
  if (krImpellerParamsHelper::IsAdaptive(params_)) options_.level = 0;
  for (size_t i = 0; i < layers.size(); ++i) {
    // Each layer gets an equal part of the progress: of 4 layers, the third runs from 0.5 to 0.75.
    // The minimum keeps rounding from pushing the last end above 1.
    const double share = 1 / static_cast<double>(layers.size()), start = static_cast<double>(i) * share;
    const auto layerProgress =
        progress.CreateChild(L"krImpellerLayer", 0, start, std::min(1.0, start + share));
    const auto& layer = layers[i];
    if (!layer || !layer->GetPointCreator()) continue;
    // One object gathers the rests of all layers. The contacts of a layer are planned before
    // AddBlades adds the stops of its cuts.
    if (layer->GetPointCreator()->barrel) {
      if (!barrelRests_) barrelRests_.emplace(*layer, params_.GetCutTolerance());
      barrelRests_->Plan(layer->plan.contacts);
    }
    // What one layer leaves may be touched on another. Of a hub's layers the lowest one lies on it.
    if (!options_.untouched || krImpellerParamsHelper::IsHubFinish(params_))
      options_.untouched = layer->untouchedPlaces.Get();
    pass layerPass;
    const int number = static_cast<int>(i);
    channelCutConverter_.AddCuts(*layer, number, *layerProgress, layerPass);
    layer->channelCuts.clear();  // there are as many contours now
    AddChannels(*layer, number, *layerProgress, layerPass);
    AddBlades(*layer, number, *layerProgress, layerPass, cuts);
    // AddBlades may have sent off a part already, at a cut with an incomplete end; this adds what
    // came after it. If the layer only lengthened earlier contours, the pass is empty and none is
    // added.
    AddPass(layerPass, cuts);
    layerProgress->SetFraction(1);
  }
  // Without a pass, the chain of front() calls below would be undefined.
  if (cuts.GetPassList().empty()) {
    leftovers.isAll = !krImpellerParamsHelper::IsOutputSwarfPass(params_);
    return;
  }
  // The mark stands on the first contour of the whole output, which may be from a pass that was in
  // cuts before this call. Its value must already be in leftovers, as nothing here sets it.
  cuts.GetPassList()
      .front()
      .GetSliceList()
      .front()
      .GetContList()
      .front()
      ->SetAttribute<Attributes::LostChannels>(leftovers.isAnyChannelEmpty);
  if (barrelRests_) leftovers.besideBarrel = barrelRests_->Find();
  if (options_.untouched)
    leftovers.belowFlatTip = options_.untouched->FindRest(&progress, &leftovers.belowTip);
}

// Where a path was taken apart, the tool must not go straight on to the next piece.
void krLayerConverter::AddChannels(krImpellerLayer& layer, int layerIndex,
                                   interact::krUpdateHandlerExecutant& progress, pass& layerPass) {
  layer.adaptivePaths.Filter();
  // A copy, because the blades still need the values in options_. Its contacts may still be those
  // of the layer before, as AddBlades sets them only after this method has run.
  krCutConverter::Options options = options_;
  options.level = {};
  options.contacts = nullptr;
  int channelIndex = 0;
  for (const auto& channel : layer.adaptivePaths) {
    slice cuts;
    for (const auto& path : *channel) {
      Attributes attributes;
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

// Finds the ways of all cuts first and then turns them into contours. The ways are looked up by
// the address of the cut, so the cuts must not be replaced between the two steps.
void krLayerConverter::AddBlades(krImpellerLayer& layer, int layerIndex,
                                 interact::krUpdateHandlerExecutant& progress, pass& layerPass,
                                 TPCuts& cuts) {
  layer.GetBlades().Filter();
  // Must be set before FindWays, whose callback reads options_.
  options_.contacts = layer.contactAndNormalFinder.Get();
  const auto ways = FindWays(layer, params_.GetCutTolerance(), [&](krCut& cut) {
    progress.CheckAbort();
    cut.SetHeights();
    return krCutConverter::FindEvenWay(layer, cut, options_, isHelical_);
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
        // A cut that lost its start to a narrow place can't go on from the earlier contour.
        if (!free.hasStart) contour = {};
        // The first stretch lengthens the helix, if one was found; each further one gets its own
        // contour and slice. With a helix and three stretches, the earlier contour grows and two
        // new ones arise. The last contour is kept, as its end is noted below.
        for (const auto& stops : free.stretches) {
          if (!contour) {
            contour = misc::MakeAutoPointer<CContour>(attributes);
            layerPass.GetSliceList().emplace_back().GetContList().push_back(contour);
          }
          converter_.AddWay({stops}, creator.toolCenterToTipDist, options_, *contour);
          if (&stops != &free.stretches.back()) contour = {};
        }
        // For a lengthened contour this replaces the end noted before, so that the next layer goes
        // on from the new one.
        if (isHelical_ && free.hasEnd)
          cutEnds_[contour.Get()] = CreateToolTipFrame(creator, *cut->back()).point;
        if (!cut->isEndComplete) AddPass(layerPass, cuts);
      }
    }
    ++bladeIndex;
  }
}

// Only barrels touch two blades at once.
krFreeStretches krLayerConverter::LeaveOutNarrowPlaces(const std::vector<krToolStop>& stops,
                                                       const krImpellerLayer& layer) {
  // Once there are barrel rests, each layer needs a retractor and a barrel here.
  if (!barrelRests_) return {{stops}};
  const krStaticPosCreator& tool = *layer.GetPointCreator();
  krFreeStretches free =
      FindFreeStretches(stops, *tool.retractor, 2 * tool.barrel->widestHeight, tool.barrel->ballRadius);
  for (const auto& stretch : free.stretches) barrelRests_->AddStops(stretch);
  return free;
}

// Helical cuts go on in the next layer, each round its blade.
misc::krAutoPointer<CContour> krLayerConverter::FindHelix(const krCut& cut, const krStaticPosCreator& creator,
                                                          TPCuts& cuts) const {
  // Looks at the last contour of each slice in the last pass of the output, and takes the first
  // whose noted end is no farther from the cut's start than the tolerance. The contour is shared,
  // so points that the caller appends lengthen the earlier slice.
  if (!isHelical_ || !cut.isStartComplete || cuts.GetPassList().empty()) return {};
  const cc::krStaticPos start = CreateToolTipFrame(creator, *cut.front());
  for (slice& earlier : cuts.GetPassList().back().GetSliceList()) {
    const auto& contour = earlier.GetContList().back();
    const auto end = cutEnds_.find(contour.Get());
    if (end != cutEnds_.end() && Distance(end->second, start.point) <= params_.GetCutTolerance())
      return contour;
  }
  return {};
}

void MarkSteepContours(TPCuts& cuts, double minLeadAngle) {
  using Point = CIntersectionPoint::Point;
  // A zero vector has no direction and can't be normalized. It comes up at both ends of a contour
  // and where points coincide.
  const auto getDirection = [](const Point& way) { return way == Point() ? way : way.Normalized(); };
  const auto isSteep = [&](const std::vector<CIntersectionPoint>& points, size_t i) {
    const Point& p = points[i].position;
    const Point before = p - points[i == 0 ? 0 : i - 1].position;
    const Point after = points[std::min(i + 1, points.size() - 1)].position - p;
    const Point direction = getDirection(getDirection(before) + getDirection(after));
    // Measures the angle between the tool axis and the way back. If the axis is 160 degrees from
    // the motion, 20 remain, which is steep for a limit of 30. Without a direction the product is
    // 0 and the angle 90 degrees.
    return minLeadAngle > mathdef::kPi - mathdef::SafeAcos(direction.Dot(Point(points[i].toolAxis)));
  };
  ForEachContour(cuts, [&](CContour& contour) {
    for (size_t i = 0; i < contour.points.size(); ++i) {
      if (isSteep(contour.points, i)) return contour.SetAttribute<Attributes::LeansBack>(true);
    }
  });
}

}  // namespace RotConfSpace
