/*
 * Slices the space in which a ball can move along a layer into rays and flows, and turns the flows
 * into cuts. Both configuration spaces go through Slice; the offset one is built on a space that
 * has been sliced before. DivideSharedAreas changes which channel holds a shared area, so it has
 * to run before DoConvertRoughingFlows, which makes the two border slices of each channel.
 * DoConvertBladeFlows makes the cuts round blades and ends by setting the wall ends of the
 * channels that the layer holds by then. Results go into the space or layer passed in.
 */
#include "toolpathstrategies/multiblade/layers/krlayerslicer.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "cadcam/spatial/crossline.h"
#include "engine/slicer/createflows.h"
#include "engine/slicer/findareas.h"
#include "engine/slicer/krcollcheck2manifoldfromcut.h"
#include "engine/slicer/krcollcheck2manifoldtrimesh.h"
#include "engine/slicer/slicesector.h"
#include "mathdef/krangles.h"
#include "misc/threads/kropenmpparams.h"
#include "params/krimpelleradaptiveparams.h"
#include "params/krimpellerrotationparams.h"
#include "params/krimpellersplittersimpellerparams.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krtiltlinesdata.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/finishing/krfinishingcutcreator.h"
#include "toolpathstrategies/multiblade/layers/krapplyvcoordinates.h"
#include "toolpathstrategies/multiblade/layers/krprogressstep.h"
#include "toolpathstrategies/multiblade/roughing/alikechannels.h"
#include "toolpathstrategies/multiblade/roughing/setwallends.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;
using Stage = krImpellerLayerInfo::Stage;

namespace {

// How far the ball can go along the part. Where no blade stands doesn't count.
double GetReach(const krFlow& flow) {
  // With nothing but complete rays the result is far below zero, so the caller's test for a
  // shortest reach drops such a flow as well.
  double lowest = 1e308, highest = -1e308;
  for (const auto& [t, selected] : flow.GetSelectedAreas()) {
    const krArea& area = selected.GetArea();
    if (area.IsCompleteRay()) continue;
    lowest = std::min(lowest, area.GetStartT());
    highest = std::max(highest, area.GetEndT());
  }
  return highest - lowest;
}

// From the position with the smallest angle to the one with the largest.
double GetTurnAboutPart(const krCut& cut) {
  double angle = cut.front()->GetAngleAroundPart(), lowest = angle, highest = angle;
  for (const auto& position : cut) {
    // Each angle is moved by whole turns to lie next to the one before. From 3.1 to -3.1 the ball
    // turns by about 0.08, not by 6.2. The cut must not be empty.
    angle = mathdef::WrapToNearest(angle, position->GetAngleAroundPart(), 2 * mathdef::kPi);
    lowest = std::min(lowest, angle);
    highest = std::max(highest, angle);
  }
  return highest - lowest;
}

void SetFlank(krSlice& slice, krFlank flank) {
  for (const auto& cut : slice) {
    for (const auto& position : *cut) position->flank = flank;
  }
}

// Slicing is the first step of a layer.
krSlicer::Progress MakeSlicingProgress(const krLayerTask& task) {
  const auto& step = task.shared.progress.GetProgressStep();
  // Without steps, slicing takes the first quarter of the layer's progress.
  return task.progress->CreateChild(L"krSlicer", 0, step ? step->GetValue() : 0,
                                    step ? step->NextValue() : 0.25);
}

}  // namespace

void krLayerSlicer::DoCreateConfigurationSpace(krRotaryConfigurationSpace& space) const {
  Slice(misc::MakeAutoPointer<krCollCheck2ManifoldTriMesh>(
            task_.contours->GetLayerDefinition(), tool_.MakeBall(), krOpenMPParams::GetWorkerCount()),
        space);
}

bool krLayerSlicer::DoCreateOffsetConfigurationSpace(const krRotaryConfigurationSpace& space,
                                                     krRotaryConfigurationSpace& offsetSpace) const {
  const double offset =
      research::kOfs.Get(task_.GetParams(), task_.impellerParams.GetAdaptiveParams().GetOffset());
  // False tells the caller that there is no offset space; offsetSpace is left untouched then.
  if (offset <= 0) return false;
  // The obstacle is what the first slicing left free, so space must be complete before this call.
  Slice(misc::MakeAutoPointer<krCollCheck2ManifoldFromCut>(task_.contours->GetLayerDefinition(), space,
                                                           offset, 0.2 * task_.GetCalcTol(),
                                                           krOpenMPParams::GetWorkerCount()),
        offsetSpace);
  return true;
}

void krLayerSlicer::Slice(const misc::krAutoPointer<krCollCheck2Manifold>& manifold,
                          krRotaryConfigurationSpace& space) const {
  krSlicerParams params;
  params.layer = task_.contours->GetLayerDefinition();
  params.collCheck = manifold;
  params.toolRadius = task_.GetToolRadius();
  params.calcTol = task_.GetCalcTol();
  params.partSize = task_.GetSize();
  // Adaptive layers are sliced a second time, along these outlines.
  params.wantsOutlines = params.wantsWitnesses = task_.info.isAdaptive || task_.info.lastStage != Stage::Rays;
  const krSectors& sectors = task_.GetWheel()->sectors;
  params.likeSectors = sectors.like;
  // Only the equal sectors are handed over for slicing; the like ones go along in the parameters.
  SliceSector(params, sectors.equal, space, MakeSlicingProgress(task_));
  // A layer that ends with its rays gets no flows here, so the methods that convert flows have
  // nothing to work on.
  if (task_.info.lastStage == Stage::Rays) return;

  if (task_.cutsChannels) {
    CreateInterpolationFlows(space,
                             task_.impellerParams.GetSplittersImpellerParams().GetSplitStrategy() ==
                                 krImpellerSplittersImpellerParams::SplitStrategy::SsSplitProportional,
                             task_.impellerParams.GetRotationParams().GetMachineSegmentsMode() ==
                                 krImpellerRotationParams::MachineSegmentsMode::MsmMachineByGeometry,
                             task_.GetToolRadius());
  }
  CreateSliceFlows(space);
}

void krLayerSlicer::DivideSharedAreas(krRotaryConfigurationSpace& space) const {
  if (!space.flows) return;
  for (krFlow& flow : *space.flows) {
    if (!flow.IsRoughing()) continue;
    auto& areas = flow.GetSelectedAreas();
    // Of an area split between channels, the last share owns it. With two shares, index 0 leaves
    // the area to the other and index 1 takes it.
    const auto isLeftToOther = [](const auto& entry) {
      const krSelectedArea& area = entry.second;
      return !area.GetArea().IsCompleteRay() && area.GetSplitIndex() + 1 < area.GetSplitCount();
    };
    const auto isOwn = [&](const auto& entry) {
      return !entry.second.GetArea().IsCompleteRay() && !isLeftToOther(entry);
    };
    const auto isShared = [](const auto& entry) {
      return !entry.second.GetArea().IsCompleteRay() && entry.second.GetSplitCount() > 1;
    };
    const auto first = std::find_if(areas.begin(), areas.end(), isOwn);
    // Ends are cut off only if something shared lies there. In the order complete, shared, own,
    // own, shared, just the two own areas stay. Complete rays before the first own area stay if
    // nothing shared is among them. A flow that owns nothing but has shared areas becomes empty,
    // which DoConvertRoughingFlows skips.
    if (std::any_of(areas.begin(), first, isShared)) areas.erase(areas.begin(), first);
    const auto end = std::find_if(areas.rbegin(), areas.rend(), isOwn).base();
    if (std::any_of(end, areas.end(), isShared)) areas.erase(end, areas.end());
    for (auto& entry : areas) {
      // An owned area is now taken in its full width, as the others have given up their shares at
      // the ends. Shared areas between owned ones keep their split.
      if (isOwn(entry)) entry.second.ResetSplit();
    }
  }
}

// The way out, away from the hub, leads once more often out of a blade than into one.
bool krLayerSlicer::IsWithinBlade(const krToolPosition& position) const {
  auto crossings = CrossLine(task_.GetWheel()->GetMesh(krWheel::Blades)->GetTree(),
                             position.GetSphereCenter(), position.GetHubDir());
  // Hosts may hand in a face twice.
  const auto isSame = [](const auto& a, const auto& b) {
    // Hits from different sides stay apart even at one place, as they are a way in and a way out.
    // The difference has no absolute value, so crossings are taken to come in order of distance.
    return a.side == b.side && b.distance - a.distance < 1e-9;
  };
  crossings.erase(std::unique(crossings.begin(), crossings.end(), isSame), crossings.end());
  // Crossings behind the position don't count. From inside a blade the way out may cross out, in,
  // out, which is odd; from outside it is in, out, which is even.
  return std::ranges::count_if(crossings, [](const auto& crossing) { return crossing.distance > 0; }) % 2 ==
         1;
}

// No way leads in from the ends of the layer.
bool krLayerSlicer::IsWithinBlade(const krRotaryConfigurationSpace& space, const krFlow& flow) const {
  // The flow must have at least one area, or there would be no longest one to look at. The caller
  // tests for that first.
  const krArea* longest = nullptr;
  for (const auto& [t, selected] : flow.GetSelectedAreas()) {
    const krArea& area = selected.GetArea();
    // One area that is open all round or reaches the first or last ray is enough to show that the
    // ball can get in.
    if (area.IsCompleteRay() || area.firstRay == &space.rays->front() || area.lastRay == &space.rays->back())
      return false;
    if (!longest || area.GetEndT() - area.GetStartT() > longest->GetEndT() - longest->GetStartT())
      longest = &area;
  }
  // One probe decides for the whole flow: the middle of the gap at the middle interval of its
  // longest area, as far as possible from the walls and the ends.
  const std::vector<krFreeInterval> free = GetFreeIntervals(*longest);
  const krPosition& wall = *free[free.size() / 2].left;
  return IsWithinBlade(
      *tool_.positionCreator->CreateToolPositionInterpolatedInArea(wall, 0.5, false, wall.u));
}

void krLayerSlicer::DoConvertRoughingFlows(const krRotaryConfigurationSpace& space,
                                           krImpellerLayer& layer) const {
  // Rays are numbered in their order, 0, 1, 2 and so on, so that gaps between areas can be seen
  // from pointers to their rays.
  std::unordered_map<const krRay*, size_t> numbers;
  for (const krRay& ray : *space.rays) numbers.emplace(&ray, numbers.size());

  // Where the end of a blade is hollow, the ball finds a place that is no channel. A small one finds others
  // between the flanks of thick blades.
  const double shortest = 0.01 * task_.GetSize();
  for (const krFlow& flow : space.GetFlows()) {
    if (!flow.IsRoughing()) continue;
    const auto& areas = flow.GetSelectedAreas();
    // The cheap tests come first, and the test for an empty flow must, because IsWithinBlade
    // relies on it.
    if (areas.empty() || GetReach(flow) < shortest || IsWithinBlade(space, flow)) continue;
    const bool isStartComplete = areas.begin()->second.GetArea().IsCompleteRay();
    const bool isEndComplete = areas.rbegin()->second.GetArea().IsCompleteRay();
    const auto left = std::make_shared<krSlice>(), right = std::make_shared<krSlice>();
    left->SetType(krSliceType::RightToLeading);
    right->SetType(krSliceType::LeftToLeading);
    // Both slices get their cuts together, so that cuts at the same place in the two belong to the
    // same piece. The end is only assumed here; it is corrected when another piece follows.
    const auto beginCuts = [&](bool isComplete) {
      for (const auto& slice : {left, right})
        slice->push_back(std::make_shared<krCut>(isComplete, isEndComplete));
    };
    beginCuts(isStartComplete);

    auto channel = std::make_shared<krRoughingArea>();
    double angle = mathdef::kPi;
    const krRay* last = nullptr;
    bool isAboveBlades = false, isBlocked = false;  // between two pieces of the channel
    for (const auto& [t, selected] : areas) {
      const krArea& area = selected.GetArea();
      // If the last area ended on ray 4, one that begins on ray 5 continues it, while one that
      // begins on ray 7 shows that the way is blocked between them. Once found, this holds until
      // the next area with borders.
      isBlocked = isBlocked || (last && numbers[area.firstRay] != numbers[last] + 1);
      last = area.lastRay;
      if (area.IsCompleteRay()) {
        isAboveBlades = true;
        continue;
      }
      channel->freeAreas[t] = {area.id, area.GetStartT(), area.GetEndT(), selected.GetSplitIndex(),
                               selected.GetSplitCount()};
      // Complete rays at the very start don't open another cut, as the first one is still empty.
      if (!left->back()->empty() && (isAboveBlades || isBlocked)) {
        // Where blades just end for a while, the pieces on both sides are complete there. Where
        // the way is blocked they aren't, and the whole slice stays marked as incomplete, even if
        // later gaps are open.
        left->back()->isEndComplete = right->back()->isEndComplete = !isBlocked;
        left->SetIncomplete(left->IsIncomplete() || isBlocked);
        right->SetIncomplete(left->IsIncomplete());
        beginCuts(!isBlocked);
      }
      isAboveBlades = isBlocked = false;
      // The walk goes up the left border ray by ray and stops after the area's last ray, since the
      // chain may lead on into another area.
      for (const krPosition* p = area.left; p; p = p->ray == area.lastRay ? nullptr : p->above) {
        // Shares are fractions of the width at this height, from 0 at the left border to 1 at the
        // right one. They may differ from ray to ray, and are kept from leaving the area.
        const double from = std::clamp(selected.GetSplitValueLeft(p->GetV()), 0.0, 1.0);
        const double to = std::clamp(selected.GetSplitValueRight(p->GetV()), 0.0, 1.0);
        left->back()->push_back(
            tool_.positionCreator->CreateToolPositionInterpolatedInArea(*p, from, false, angle));
        // The angle found is the guide for the next position, so that the border runs on without
        // jumping by a whole turn, also from one piece to the next.
        angle = left->back()->back()->GetAngleAroundPart();
        // Borders at one place aren't a whole turn apart.
        const double width = mathdef::PositiveModulo(p->GetChainedPosition(true).u - p->u, 2 * mathdef::kPi);
        right->back()->push_back(tool_.positionCreator->CreateToolPositionInterpolatedInArea(
            *p, to, false, angle + (width > 0 ? width : 2 * mathdef::kPi) * (to - from)));
      }
    }
    for (const auto& slice : {left, right}) {
      for (const auto& cut : *slice) tool_.positionCreator->GoRoundPart(*cut, 0.25 * task_.GetCalcTol());
    }
    // The left border of a channel is the right flank of the blade beside it, and the other way
    // round.
    SetFlank(*left, krFlank::Right);
    SetFlank(*right, krFlank::Left);
    channel->first = std::make_shared<krDirRoughingArea>();
    // The keys are places across the channel, 0 at its left border and 1 at its right.
    channel->first->emplace(0.0, left);
    channel->first->emplace(1.0, right);
    layer.GetRoughAreas().push_back(channel);
  }
  if (!task_.info.isAdaptive)
    FindAlikeChannels(layer.GetRoughAreas(), 0.5 * task_.GetCalcTol(), 0.001 * task_.GetSize());
}

void krLayerSlicer::DoConvertBladeFlows(const krRotaryConfigurationSpace& space,
                                        krImpellerLayer& layer) const {
  krFinishingCutCreator::Options options;
  options.edgeDistance = task_.GetCenterOffset();
  // Cuts within blades are found in one of two ways. If they are removed by normals,
  // krLayerRails::DoEraseCutsBehindMaterial does it later; otherwise the creator is given the
  // count of crossings.
  if (!research::kRemoveCutsBasedOnNormals.Get(task_.GetParams()))
    options.isInBlade = [&](const krToolPosition& position) { return IsWithinBlade(position); };
  options.isClockwise = task_.isClockwise;
  options.keepsCompleteSlices = task_.helicalMode != krHelicalMode::None;
  options.detectsEdges = research::kNewUParametrization.Get(task_.GetParams());
  options.tolerance = 0.25 * task_.GetCalcTol();
  krFinishingCutCreator(tool_.positionCreator, options).CreateCuts(space, layer);
  // Hidden blades go before V is assigned and wall ends are set, so that neither takes them into
  // account.
  EraseHiddenBlades(layer.GetBlades());

  krApplyVCoordinates::Contour first = task_.contours->GetHighestCenterContour(),
                               last = task_.contours->GetLowestCenterContour();
  if (research::kKeepOldParameterDirection.Get(task_.GetParams())) std::swap(first, last);
  krApplyVCoordinates(task_.GetWheel()->space, first, last).Do(layer.GetBlades());
  for (const auto& area : layer.GetRoughAreas()) SetWallEnds(layer, *area);
}

// A ball that keeps farther off blades than off the hub also finds a way round what they have below the hub's
// surface, as beside a hollow end face. Inside such a way it could turn freely if it kept as near to blades
// as to the hub. Where that is cut deeper, what is left of the ball still has to meet thin walls.
void krLayerSlicer::EraseHiddenBlades(krBlades& blades) const {
  // The hub offset counts down to minus half the tool radius at most. A blade offset of 2 and a
  // hub offset of 0.5 give 1.5. With a tool radius of 4, a blade offset of 0 and a hub offset of
  // -3, it is 2.
  const double tooFar =
      task_.GetBladeOffset() - std::max(task_.info.GetHubOffset(), -task_.GetToolRadius() / 2);
  if (tooFar <= 0) return;
  blades.remove_if([&](const std::shared_ptr<krBlade>& blade) {
    const krCut& cut = *blade->front()->front();
    const double width = GetTurnAboutPart(cut);
    // A single position from which the reduced ball meets a wall keeps the blade. Only the first
    // cut is looked at, and it must not be empty.
    return std::ranges::none_of(cut, [&](const auto& position) {
      const krBallOnContourCollisionChecker::Ball ball{position->GetR(), position->GetH(), -tooFar};
      const double angle = position->GetAngleAroundPart();
      // Steps of half its radius miss no wall, and are sooner done than the exact way to one that it grazes.
      const double step =
          tool_.bladeChecker->GetRadius() / (2 * std::max(position->GetR(), task_.GetToolRadius()));
      // A checker radius of 4 at R = 20 gives steps of 0.1, which are 2 along the arc. Near the
      // axis the tool radius stands in for R, so that the step stays finite. Turning farther than
      // the cut itself does would tell nothing about this blade.
      for (double turn = step; turn < width; turn += step) {
        if (tool_.bladeChecker->Check(ball, angle + turn) || tool_.bladeChecker->Check(ball, angle - turn))
          return true;
      }
      return false;
    });
  });
}

// The rail follows the first cut of each blade's first slice, with extra points where the part
// turns far between two positions.
void krLayerSlicer::DoCreateTiltRailsFromCuts(krImpellerLayer& layer) const {
  layer.GetBlades().Filter();
  for (const auto& blade : layer.GetBlades()) {
    krBladeBothSidesTiltInfo<krTiltPosition>::SideInfo points;
    const auto add = [&points](const krToolPosition& position) {
      points.push_back({{0, 0}, misc::MakeAutoPointer<krToolPosition::Point>(position.GetSphereCenter())});
    };
    const krToolPosition* previous = nullptr;
    for (const auto& position : *blade->front()->front()) {
      if (previous) {
        const double radius = (previous->GetR() + position->GetR()) / 2;
        // The remainder gives the shorter way round: from 3.1 to -3.1 it is about 0.08.
        const double turn = std::abs(std::remainder(
            position->GetAngleAroundPart() - previous->GetAngleAroundPart(), 2 * mathdef::kPi));
        const double step =
            radius > 0 ? mathdef::SafeAcos(1 - task_.GetCalcTol() / radius, 1e-10) : mathdef::kPi;
        // The step keeps the straight line between points within the tolerance of the arc. For a
        // radius of 50 and a tolerance of 0.01 it is about 0.02, so a turn of 0.09 is divided into
        // 5 parts. On the axis the step is half a turn, and a step of 0 adds no points.
        const int count = step > 0 ? std::max(1, static_cast<int>(std::ceil(turn / step))) : 1;
        // Only the places between are added here; the position itself follows after the loop, so
        // none comes twice.
        for (int i = 1; i < count; ++i) {
          add(*krToolPositionCreator::CreateToolPositionInterpolatedAlongCut(*previous, *position,
                                                                             static_cast<double>(i) / count));
        }
      }
      add(*position);
      previous = position.get();
    }
    auto rail = misc::MakeAutoPointer<krTiltLinesData>();
    // Only the left side is filled, with the points of the whole round. The new rail replaces one
    // that the blade had before.
    rail->railPositions.SetTiltInfoLeft(points);
    blade->SetTiltRail(rail);
  }
}

}  // namespace RotConfSpace
