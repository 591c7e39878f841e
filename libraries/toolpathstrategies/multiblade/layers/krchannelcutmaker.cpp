/*
 * Turns the roughing areas of a layer into cuts along its channels. The constructor does all the
 * work in a fixed order: it may take out what the tool can't reach, plans the cuts, makes a slice
 * for each, fits the slices to the layer and adds cuts for parts that became reachable. The
 * results stay in one list of cuts, which Get converts for the caller and from which FindGaps and
 * IsOtherEndOpen tell what is missing. Steps that treat cuts separately run in parallel; those
 * that compare cuts or add new ones don't.
 */
#include "toolpathstrategies/multiblade/layers/krchannelcutmaker.h"

#include <algorithm>
#include <optional>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "misc/threads/krparallelfor.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareapair.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tool/krretracttolayer.h"
#include "toolpathstrategies/multiblade/tool/kruntouchedplaces.h"

namespace RotConfSpace {

namespace {

// From r - sqrt(r^2 - (r / 4)^2) = 0.032 r: with a radius of 10, a ball 2.5 aside leaves 0.32.
constexpr double kNear = 0.25;  // of the radius, of which 3 % are left there

// A channel's walls end, or begin, within a hair of each other: what runs between them is pushed aside by the
// first one, and back by the other. Straight on it stays between them, too.
void RemoveHooks(double longest, krCut& cut) {
  // A hook turns back at b although a and c are close along the channel. Longer ways back are
  // meant and stay.
  const auto isHook = [&](const krToolPosition& a, const krToolPosition& b, const krToolPosition& c) {
    const auto way = b.GetSphereCenter() - a.GetSphereCenter();
    return std::abs(c.GetT() - a.GetT()) < longest && way.Dot(c.GetSphereCenter() - b.GetSphereCenter()) < 0;
  };
  for (auto end = cut.begin(); end != cut.end(); ++end) {
    // Removing one position can make a hook of those before it, so it looks again. The first and
    // the last position of a cut are never removed.
    while (end != cut.begin() && std::prev(end) != cut.begin()) {
      const auto middle = std::prev(end);
      if (!isHook(**std::prev(middle), **middle, **end)) break;
      cut.erase(middle);
    }
  }
}

// Of what can't be reached from a cut's start.
bool CanBeReachedFromEnd(const std::list<std::shared_ptr<krCut>>& rest) {
  return !rest.empty() && rest.back()->isEndComplete;
}

// Whether the cuts that were made leave less of it than is worth a way down.
bool IsCut(const krCut& part, const cadcam::kr3dDistCalcPolyLineOpt& made, double near, double shortest) {
  // Adds up the length whose ends lie further from the cuts than near. A segment of length 4
  // counts 4 with both ends far, 2 with one and 0 with none.
  double left = 0;
  const auto isLeft = [&](const krToolPosition::Point& place) {
    return made.Calculate(place).distance > near;
  };
  for (auto to = part.begin(), from = to++; to != part.end(); from = to++) {
    const auto &start = (*from)->GetSphereCenter(), &end = (*to)->GetSphereCenter();
    left += Distance(start, end) * (isLeft(start) + isLeft(end)) / 2;
  }
  return left < shortest;
}

}  // namespace

krChannelCutMaker::krChannelCutMaker(const kr5axParams& params, krImpellerLayer& layer, double toolRadius)
    : params_(params), layer_(layer), sliceCreator_(layer.positionCreator), toolRadius_(toolRadius) {
  // Taken out before planning, so that the plan is made from areas that have been filtered.
  const bool leavesOutUnreachable = research::kRemoveUnreachableAreas.Get(params_);
  Rests rests;
  if (leavesOutUnreachable) rests = RemoveUnreachableCuts();
  Plan();
  MakeSlices(leavesOutUnreachable, rests);
  FitSlices(cuts_);
  // Needs the fitted slices, as their positions tell which rests the tool can get to.
  AddRests();
  for (const Cut& cut : cuts_) cut.slice->Filter();
}

// The work runs in several threads, so it may change the cut it is given but nothing shared.
void krChannelCutMaker::ForEach(std::span<Cut> cuts, const std::function<void(Cut&)>& work) {
  misc::krParallelForEach({.chunkSize = 1}, cuts, work);
}

std::vector<krChannelCut> krChannelCutMaker::Get() const {
  std::vector<krChannelCut> cuts;
  for (const Cut& cut : cuts_) {
    const krDirRoughingArea& part = cut.GetPart();
    if (cut.slice->empty()) continue;
    // The area's function can replace the slice or refuse it with null, and then there is no cut.
    const auto slice = part.sliceFunction ? part.sliceFunction(cut.slice, cut.plan.place) : cut.slice;
    if (!slice) continue;
    cuts.push_back({.plan = cut.plan,
                    .channelIndex = cut.channelIndex,
                    .slice = slice,
                    .reach = cut.reach,
                    .isTorn = cut.IsTorn(),
                    .getLift = part.positionFunction});
    // A slice that was replaced no longer has the kind planned for its place.
    if (cut.area->kind && !part.sliceFunction)
      cuts.back().kind = cut.area->GetCutKind(cut.plan.isSecondArea, cut.plan.place);
  }
  return cuts;
}

void krChannelCutMaker::Plan() {
  const krRoughingAreas& areas = layer_.GetRoughAreas();
  // A copy, because the layer's own order must not change when the channels are cut from right to
  // left.
  std::vector<std::shared_ptr<krRoughingArea>> order(areas.begin(), areas.end());
  const krImpellerCutParams& cutParams = krImpellerParamsHelper::GetImpellerParams(params_).GetCutParams();
  if (cutParams.GetCutOrdering() == krImpellerCutParams::CutOrdering::CoRightToLeft)
    std::ranges::reverse(order);

  const bool firstSide = krImpellerParamsHelper::IsStartFromLeadingEdge(params_);
  bool side = firstSide;
  int channelIndex = 0;
  for (const auto& area : order) {
    // Unless channels are joined by the shortest way, each one begins at the same side again.
    if (!krImpellerParamsHelper::GetConnectByShortestDistanceFlag(params_)) side = firstSide;
    for (const krPlannedCut& cut :
         PlanRoughingCuts(params_, *area, {layer_.layerHeight, layer_.isFinalCutLayer}, side))
      cuts_.push_back({.channelIndex = channelIndex, .area = area.get(), .plan = cut});
    // A channel 20 wide with a cut step of 0.3 has cuts 6 apart. Without a known width it is 0.
    if (layer_.untouchedPlaces)
      layer_.untouchedPlaces->AllowSpacing(area->maxWidth.value_or(0) * area->GetCutStep());
    ++channelIndex;
  }
}

krChannelCutMaker::Rests krChannelCutMaker::RemoveUnreachableCuts() {
  // Pieces taken out are kept under the slice they came from, where MakeSlice looks them up.
  Rests rests;
  krRoughingAreas& areas = layer_.GetRoughAreas();
  for (const auto& area : areas) {
    const double shortestBreak = GetShortestBreak(*area);
    const bool isFromBothEnds = area->first && area->second;
    for (const auto& part : {area->first, area->second}) {
      if (!part) continue;
      for (const auto& [place, partSlice] : *part) {
        Cuts& rest = rests[partSlice.get()];  // channels may share slices
        rest.splice(rest.end(), partSlice->RemoveUnreachableStuff(shortestBreak));
        // Matters just for channels cut from one end, as the others are entered from both anyway.
        isOtherEndOpen_ |= !isFromBothEnds && CanBeReachedFromEnd(rest);
      }
    }
    area->Filter();
    // Noted before the areas are filtered, after which an empty one can't be seen any more.
    if (!area->first && !area->second) hasEmptiedAreas_ = true;
  }
  areas.Filter();
  return rests;
}

bool krChannelCutMaker::IsOtherEndOpen() const {
  return isOtherEndOpen_ || std::ranges::any_of(cuts_, [](const Cut& cut) {
           // Besides the pieces from the areas, slices that found their own way have left rests,
           // which are known only after MakeSlices.
           const bool isFromBothEnds = cut.area->first && cut.area->second;
           return !isFromBothEnds && cut.plan.level == 0 && CanBeReachedFromEnd(cut.rest);
         });
}

void krChannelCutMaker::MakeSlices(bool leavesOutUnreachable, const Rests& rests) {
  ForEach(cuts_, [&](Cut& cut) { MakeSlice(rests, cut); });
  // Runs between the parallel loops because it tilts the torn channels together.
  FindOwnWays();
  ForEach(cuts_, [&](Cut& cut) {
    if (cut.findsOwnWay && leavesOutUnreachable)
      cut.rest = cut.slice->RemoveUnreachableStuff(GetShortestBreak(*cut.area));
    // The reach covers the rests as well, so it tells how far the cut was meant to go, not how far
    // it got.
    krSlice whole = *cut.slice;
    whole.insert(whole.end(), cut.rest.begin(), cut.rest.end());
    whole.GetExtremeTs(cut.reach.first, cut.reach.second);
  });
}

void krChannelCutMaker::MakeSlice(const Rests& rests, Cut& cut) const {
  const krDirRoughingArea& part = cut.GetPart();
  const double place = cut.plan.place;
  const auto known = part.find(place);
  // A slice may exist at exactly this place, and then its rests belong to this cut.
  if (known != part.end()) {
    if (const auto left = rests.find(known->second.get()); left != rests.end()) cut.rest = left->second;
  }
  const krDirRoughingArea neighbours = FindNeighbourSlices(part, place);
  const bool isWhole = !neighbours.empty() && !neighbours.IsIncomplete();
  // Between complete slices the cut is made from them. If they are incomplete, a slice at this
  // very place is taken as it is. Otherwise the cut starts from the untilted slices and has to be
  // tilted itself. Without those or without a tilter the first way is the only one.
  if (isWhole || !part.untilted || !layer_.tilter) {
    cut.slice = sliceCreator_.CreateOneSidedSlice(part, place);
  } else if (known != part.end()) {
    // Cloned, since fitting changes the cut's positions.
    cut.slice = known->second->Clone();
  } else {
    cut.slice = sliceCreator_.CreateOneSidedSlice(*part.untilted, place);
    cut.findsOwnWay = true;
    for (const auto& piece : *cut.slice) {
      if (layer_.cutDirection.IsSet()) (*layer_.cutDirection)(*cut.slice, *piece);
    }
  }
}

// Groups the cuts by the area they belong to and tilts the groups in one call.
void krChannelCutMaker::FindOwnWays() {
  std::vector<krNewTilterInterface::TornChannel> channels;
  std::map<const krDirRoughingArea*, size_t> numbers;
  const auto getSlice = [&](const Cut& cut) -> std::shared_ptr<krSlice>& {
    const krDirRoughingArea* const part = &cut.GetPart();
    const auto [number, isNew] = numbers.try_emplace(part, channels.size());
    if (isNew) {
      // The other direction of the same channel is linked if it has been met before, so the order
      // of the cuts decides which one refers to which.
      const auto there = numbers.find(cut.plan.isSecondArea ? cut.area->first.get() : cut.area->second.get());
      channels.push_back({.channel = cut.area,
                          .isSecondArea = cut.plan.isSecondArea,
                          .wayThere = there != numbers.end() ? std::optional(there->second) : std::nullopt});
    }
    return channels[number->second].slices[cut.plan.place];
  };
  for (const Cut& cut : cuts_) {
    if (cut.findsOwnWay) getSlice(cut) = cut.slice;
  }
  if (channels.empty()) return;
  layer_.tilter->Do(channels);
  // Several levels and passes may have the same place.
  for (Cut& cut : cuts_) {
    // Of two cuts at place 0.5 the later one's slice was tilted, and the earlier one gets a clone.
    // Sharing it would let the lift of one level move the other.
    if (cut.findsOwnWay && getSlice(cut) != cut.slice) cut.slice = getSlice(cut)->Clone();
  }
}

void krChannelCutMaker::FitSlices(std::span<Cut> cuts) const {
  const double tolerance = 0.5 * params_.GetCutTolerance();
  constexpr double kHook = 0.05;  // along the channel, as a part of the tool's radius
  ForEach(cuts, [&](Cut& cut) {
    // Places 0 and 1 are the walls themselves, whose course is followed as it is.
    const bool isBetweenWalls = cut.plan.place > 0 && cut.plan.place < 1;
    for (const auto& part : *cut.slice) {
      if (isBetweenWalls) RemoveHooks(kHook * toolRadius_, *part);
      layer_.positionCreator->FollowLayer(*part, tolerance);
    }
  });
  // Not in parallel, as the cuts share one retractToLayer. Level 0 stays on the layer.
  for (Cut& cut : cuts) {
    if (!(cut.plan.level > 0)) continue;
    for (const auto& part : *cut.slice)
      layer_.retractToLayer->ApplyRetract(cut.plan.level, *part, cut.plan.place <= 0.5);
  }
  // Directions and final tests come last, because following the layer and lifting have moved the
  // positions.
  ForEach(cuts, [&](Cut& cut) {
    for (const auto& part : *cut.slice) {
      if (layer_.cutDirection.IsSet()) (*layer_.cutDirection)(*cut.slice, *part);
    }
    if (layer_.tilter) layer_.tilter->TestFinalSlice(*cut.slice);
  });
}

void krChannelCutMaker::AddRests() {
  // Repeats until a round adds nothing: a new cut can open the way to rests that were too far
  // before.
  for (size_t count = 0; count < cuts_.size();) {
    count = cuts_.size();
    // Computed at most once a round, when first needed, and includes the cuts added by earlier
    // rounds.
    std::optional<cadcam::kr3dDistCalcPolyLineOpt> made;
    const auto isBeside = [&](const std::shared_ptr<krCut>& part) {
      return made->Calculate(part->front()->GetSphereCenter()).distance < toolRadius_;
    };
    // Goes by index up to the old count, since adding cuts can move the vector's elements.
    for (size_t i = 0; i < count; ++i) {
      const krRoughingArea& area = *cuts_[i].area;
      const bool isFromBothEnds = area.first && area.second;
      if (cuts_[i].rest.empty() || cuts_[i].plan.level > 0) continue;
      if (isFromBothEnds && cuts_[i].plan.passIndex == 0) continue;  // the way back has the same
      if (cuts_[i].GetPart().sliceFunction) continue;                // it wants whole slices
      if (!made) made = GetMadeCuts();
      if (isFromBothEnds) {
        const double spacing = area.maxWidth.value_or(toolRadius_) * area.GetCutStep();
        // With radius 10 and cuts 6 apart, places within 1.5 of a cut count as made, and a rest
        // with less than 2.5 left is dropped.
        cuts_[i].rest.remove_if([&](const std::shared_ptr<krCut>& part) {
          return IsCut(*part, *made, kNear * std::min(toolRadius_, spacing), kNear * toolRadius_);
        });
      }
      // Copied and emptied, so that the new slice keeps whatever else the old one holds besides
      // its parts.
      const auto slice = std::make_shared<krSlice>(*cuts_[i].slice);
      slice->clear();
      // A rest that starts within the tool's radius of a cut becomes a part of the new one; the
      // others wait for the next round.
      cuts_[i].rest.remove_if([&](const std::shared_ptr<krCut>& part) {
        if (!isBeside(part)) return false;
        slice->push_back(part->Clone());
        return true;
      });
      if (slice->empty()) continue;
      cuts_.push_back({.channelIndex = cuts_[i].channelIndex,
                       .area = &area,
                       .plan = cuts_[i].plan,
                       .slice = slice,
                       .reach = cuts_[i].reach});
    }
    // Taken after the last cut was added, or it would point to memory that the vector has left.
    const std::span<Cut> added = std::span(cuts_).subspan(count);
    FitSlices(added);
    // They may begin later now.
    for (const Cut& cut : added)
      cut.slice->remove_if(
          [&](const std::shared_ptr<krCut>& part) { return part->empty() || !isBeside(part); });
  }
}

cadcam::kr3dDistCalcPolyLineOpt krChannelCutMaker::GetMadeCuts() const {
  cadcam::kr3dDistCalcPolyLineOpt made;
  for (const Cut& cut : cuts_) {
    // Lifted levels leave material below them and don't count as made.
    if (cut.plan.level > 0) continue;
    for (const auto& part : *cut.slice) {
      cadcam::kr3dPolyLine<double> line;
      for (const auto& position : *part) line.AddPoint(position->GetSphereCenter());
      made.AddPolyLine(line);
    }
  }
  made.Init();
  return made;
}

krChannelCutMaker::Gaps krChannelCutMaker::FindGaps() const {
  // Of the distance between cuts, which may lie closer where the channel narrows.
  constexpr double kStrip = 1.25;
  const auto isMissing = [](const Cut& cut) {
    return cut.plan.level == 0 && (cut.IsTorn() || cut.slice->empty());
  };
  Gaps gaps;
  // Without a torn or empty cut, the distances needn't be computed.
  if (std::ranges::none_of(cuts_, isMissing)) return gaps;
  const cadcam::kr3dDistCalcPolyLineOpt made = GetMadeCuts();
  for (const Cut& cut : cuts_) {
    if (!isMissing(cut) || gaps.areWide) continue;
    const auto& untilted = cut.GetPart().untilted;
    const auto planned = untilted ? sliceCreator_.CreateOneSidedSlice(*untilted, cut.plan.place) : nullptr;
    // Without an untilted slice nobody knows where the cut should have been, and the gap counts as
    // wide.
    double farthest = planned ? 0 : 1e308;
    if (planned) {
      for (const auto& part : *planned) {
        for (const auto& position : *part)
          farthest = std::max(farthest, made.Calculate(position->GetSphereCenter()).distance);
      }
    }
    // With radius 10 and cuts 6 apart, a gap is there from 3 on and wide from 7.5 on. A wide gap
    // is always there, too.
    const double spacing = cut.area->maxWidth.value_or(0) * cut.area->GetCutStep();
    gaps.areThere |= farthest > std::max(kNear * toolRadius_, 0.5 * spacing);
    gaps.areWide |= farthest > std::max(kNear * toolRadius_, kStrip * spacing);
  }
  return gaps;
}

double krChannelCutMaker::GetShortestBreak(const krRoughingArea& area) const {
  // For a channel cut from one end and a radius of 10 this is 2.5.
  if (!area.first || !area.second) return kNear * toolRadius_;
  return krImpellerParamsHelper::IsHubFinish(params_) ? -1 : 0;
}

}  // namespace RotConfSpace
