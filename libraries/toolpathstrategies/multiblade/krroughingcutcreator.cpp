/*
 * Turns the rough areas of one layer into slices of tool positions and appends them to the layer's
 * pass. CreateRoughingCuts settles the order of the areas, lets PlanRoughingCuts choose the cuts
 * of each, and hands them one by one to BuildSlice with their attributes. BuildSlice takes the
 * contours an area has at the cut's place, retracts them by the cut's level, and passes each
 * position with its tool, offset and feed rate to the converter. Parts that end up with no contour
 * leave no trace in the pass.
 */
#include "toolpathstrategies/multiblade/krroughingcutcreator.h"

#include <algorithm>
#include <cmath>

#include "platform/tpengine/impeller/krretracttolayer.h"
#include "platform/tpengine/params/krimpellercutparams.h"
#include "platform/tpengine/params/krimpellerparams.h"
#include "platform/tpengine/params/krimpellerparamshelper.h"
#include "platform/tpengine/params/krresearchproject.h"
#include "toolpathstrategies/multiblade/followtool.h"
#include "toolpathstrategies/multiblade/krimpellertoolretractor.h"
#include "toolpathstrategies/multiblade/krroughareaslicecreator.h"

namespace RotConfSpace {

namespace {

using Attributes = cadcam::krTPGenericAttributes;

// A cut counts as lying at a wall by its place, 0 or 1 within 1e-12, or by its kind. So a
// FinalFirstWall cut at place 0.03 still gets RightSide.
Attributes MakeAttributes(const krRoughingCut& cut, bool isIncomplete, int areaIndex, int layerIndex) {
  const auto isWall = [&](double place, krRoughingCut::Kind kind) {
    return std::abs(cut.place - place) <= 1e-12 || cut.kind == kind;
  };
  Attributes attributes;
  attributes.SetAttribute<Attributes::StartNearLeadingEdge>(cut.isSecondArea);
  attributes.SetAttribute<Attributes::StartNearTrailingEdge>(!cut.isSecondArea);
  attributes.SetAttribute<Attributes::FirstSlice>(cut.index == 0);
  attributes.SetAttribute<Attributes::RightSide>(isWall(0, krRoughingCut::Kind::FinalFirstWall));
  attributes.SetAttribute<Attributes::LeftSide>(isWall(1, krRoughingCut::Kind::FinalSecondWall));
  attributes.SetAttribute<Attributes::Incomplete>(isIncomplete);
  attributes.SetAttribute<9>(cut.number);
  attributes.SetAttribute<10>(cut.passIndex);
  attributes.SetAttribute<12>(areaIndex);
  attributes.SetAttribute<13>(layerIndex);
  attributes.SetAttribute<36>(cut.IsFinal());
  attributes.SetAttribute<37>(cut.kind == krRoughingCut::Kind::ShiftedLevel);
  return attributes;
}

}  // namespace

bool krRoughingCutCreator::CreateRoughingCuts(krImpellerLayer& layer, int layerIndex, pass& layerPass) {
  krRoughingAreas& areas = layer.GetRoughAreas();
  // This has to run before the areas are copied into order, because it filters the container
  // itself. A copy made earlier would keep what is dropped here.
  if (krResearchProject::GetBoolParam(params_, L"RemoveUnreachableAreas", true)) RemoveUnreachableCuts(areas);
  // Only pointers are copied, so reversing them changes the order of machining and leaves the
  // layer's own order alone.
  std::vector<std::shared_ptr<krRoughingArea>> order(areas.begin(), areas.end());
  const krImpellerCutParams& cutParams = krImpellerParamsHelper::GetImpellerParams(params_).GetCutParams();
  if (cutParams.GetCutOrdering() == krImpellerCutParams::CutOrdering::CoRightToLeft)
    std::ranges::reverse(order);

  const bool firstSide = krImpellerParamsHelper::IsStartFromLeadingEdge(params_);
  bool side = firstSide, isIncomplete = false;
  int areaIndex = 0;
  for (const auto& area : order) {
    // Without the shortest connection every area starts from the same side. With it nothing resets
    // side between areas.
    if (!krImpellerParamsHelper::GetConnectByShortestDistanceFlag(params_)) side = firstSide;
    for (const krRoughingCut& cut :
         PlanRoughingCuts(params_, *area, {layer.layerHeight, layer.isFinalCutLayer}, side)) {
      const krDirRoughingArea& part = cut.isSecondArea ? *area->second : *area->first;
      slice built =
          BuildSlice(layer, part, cut, MakeAttributes(cut, part.IsIncomplete(), areaIndex, layerIndex));
      // A cut without contours is skipped before the flag is touched, so an incomplete part that
      // yields nothing doesn't make the layer incomplete.
      if (built.GetContList().empty()) continue;
      layerPass.GetSliceList().push_back(std::move(built));
      isIncomplete = isIncomplete || part.IsIncomplete();
    }
    // Areas that gave no slice are counted too, so the index in the attributes is the place in the
    // order of machining.
    ++areaIndex;
  }
  return isIncomplete;
}

void krRoughingCutCreator::RemoveUnreachableCuts(krRoughingAreas& areas) {
  for (const auto& area : areas) {
    for (const auto& part : {area->first, area->second}) {
      if (!part) continue;
      for (const auto& [place, partSlice] : *part) partSlice->RemoveUnreachableStuff();
    }
    area->Filter();
    // The flag is only set here and not cleared for the next layer, so a single emptied area is
    // remembered.
    if (!area->first && !area->second) hasEmptiedAreas_ = true;
  }
  areas.Filter();
}

// Being final goes before being first: a final cut with index 0 gets the percentage of final cuts.
double krRoughingCutCreator::GetFeedRatePercent(const krRoughingCut& cut) const {
  const krImpellerCutParams& cutParams = krImpellerParamsHelper::GetImpellerParams(params_).GetCutParams();
  if (cut.IsFinal()) return krImpellerParamsHelper::GetFinalCutFeedratePercentage(params_);
  if (cut.index == 0 && cutParams.GetFirstSliceFeedRatePercFlg())
    return cutParams.GetFirstSliceFeedRatePercentage();
  return 100;
}

slice krRoughingCutCreator::BuildSlice(const krImpellerLayer& layer, const krDirRoughingArea& area,
                                       const krRoughingCut& cut, const Attributes& attributes) {
  slice result;
  auto cuts = krRoughAreaSliceCreator(layer.positionCreator).CreateOneSidedSlice(area, cut.place);
  cuts->Filter();
  if (cuts->empty()) return result;
  // The limits of t are taken before sliceFunction may replace the cuts, so offsets refer to the
  // original contour. With limits 0.2 and 0.8 a position at 0.5 gets the share 0.5. Contours may
  // run either way, hence minmax.
  const auto [low, high] = std::minmax({cuts->front()->front()->GetT(), cuts->back()->back()->GetT()});
  if (area.sliceFunction) cuts = area.sliceFunction(cuts, cut.place);
  if (!cuts) return result;

  krCutConverter::Place place{.pivotHeight = layer.GetPointCreator()->toolCenterToTipDist,
                              .feedRatePercent = GetFeedRatePercent(cut)};
  const auto placeTool = [&](const krToolPosition& position) {
    cc::krStaticPos tool = CreateToolTipFrame(*layer.GetPointCreator(), position);
    if (layer.toolRetractor) layer.toolRetractor->Retract(cut.level, tool);
    return tool;
  };
  for (const auto& part : *cuts) {
    if (part->empty()) continue;
    const auto contour = misc::MakeAutoPointer<CContour>(attributes);
    layer.positionCreator->FollowLayer(*part, 0.5 * params_.GetCutTolerance());
    // Positions are retracted before FollowTool places tools on them, so the tools start from the
    // retracted places. Level 0 stays on the layer.
    if (cut.level > 0) {
      for (const auto& position : *part) layer.retractToLayer->ApplyRetract(cut.level, *position);
    }
    for (const auto& [position, tool] : FollowTool(*part, layer.toolRetractor.Get(), placeTool)) {
      place.position = position.get();
      // If all of the contour has one t, the share is 0, which avoids a division by zero.
      double offset =
          offsetter_.GetOffset(low == high ? 0 : (position->GetT() - low) / (high - low), cut.place);
      if (area.positionFunction) offset += area.positionFunction(*position);
      place.offset = position->GetHubDir() * offset;
      converter_.AddPosition(tool, place, *contour);
    }
    result.GetContList().push_back(contour);
  }
  return result;
}

}  // namespace RotConfSpace
