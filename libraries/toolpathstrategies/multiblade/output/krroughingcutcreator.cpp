/*
 * Turns the cuts planned for a layer's channels into contours of tool positions.
 * CreateRoughingCuts first takes out of the layer's areas what can't be reached, then plans each
 * channel and collects the cuts in one vector that the later steps share and alter in place.
 * Slices are made, fitted to the layer and joined by further cuts for what lay behind breaks; then
 * alike cuts are matched, so that the tool is followed along one of them and its way is turned for
 * the others. Heavy steps run in parallel, one cut at a time, and results are put together in the
 * order of the cuts.
 */
#include "toolpathstrategies/multiblade/output/krroughingcutcreator.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>
#include <optional>
#include <span>
#include <tuple>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/krresearchproject.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/output/kralikeways.h"
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareapair.h"
#include "toolpathstrategies/multiblade/roughing/krroughareaslicecreator.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/turnsoftips.h"
#include "toolpathstrategies/multiblade/tool/followtool.h"
#include "toolpathstrategies/multiblade/tool/krimpellertoolretractor.h"
#include "toolpathstrategies/multiblade/tool/krretracttolayer.h"
#include "toolpathstrategies/multiblade/tool/kruntouchedplaces.h"

namespace RotConfSpace {

namespace {

using Attributes = cadcam::krTPGenericAttributes;

// FirstSlice asks for the cut's index, while SliceIndex gets its number: these are separate counts
// and can't be swapped.
Attributes MakeAttributes(const krRoughingCut& cut, bool isIncomplete, int areaIndex, int layerIndex) {
  const auto isWall = [&](double place, krRoughingCut::Kind kind) {
    // Either is enough: a final cut of a wall gets its side by its kind even if its place isn't
    // exactly 0 or 1, and any other cut gets it by lying there.
    return std::abs(cut.place - place) <= 1e-12 || cut.kind == kind;
  };
  Attributes attributes;
  attributes.SetAttribute<Attributes::StartNearLeadingEdge>(cut.isSecondArea);
  attributes.SetAttribute<Attributes::StartNearTrailingEdge>(!cut.isSecondArea);
  attributes.SetAttribute<Attributes::FirstSlice>(cut.index == 0);
  attributes.SetAttribute<Attributes::RightSide>(isWall(0, krRoughingCut::Kind::FinalFirstWall));
  attributes.SetAttribute<Attributes::LeftSide>(isWall(1, krRoughingCut::Kind::FinalSecondWall));
  attributes.SetAttribute<Attributes::Incomplete>(isIncomplete);
  attributes.SetAttribute<Attributes::SliceIndex>(cut.number);
  attributes.SetAttribute<Attributes::PassIndex>(cut.passIndex);
  attributes.SetAttribute<Attributes::ChannelIndex>(areaIndex);
  attributes.SetAttribute<Attributes::LayerIndex>(layerIndex);
  attributes.SetAttribute<Attributes::FinalCut>(cut.IsFinal());
  attributes.SetAttribute<Attributes::ShiftedLevel>(cut.kind == krRoughingCut::Kind::ShiftedLevel);
  return attributes;
}

// Null if the channel has no such end. The callers dereference the result, so a plan may only name
// ends that exist.
const krDirRoughingArea* GetPart(const krRoughingArea& area, const krRoughingCut& cut) {
  return (cut.isSecondArea ? area.second : area.first).get();
}

// A cut that is planned in one of the layer's channels.
struct ChannelCut {
  // Counts channels in the order they are cut, which may be the reverse of the layer's.
  int areaIndex;
  // Not owned: the list of areas in CreateRoughingCuts keeps it alive.
  const krRoughingArea* area;
  krRoughingCut plan;
  std::shared_ptr<krSlice> slice{};
  krRoughingCutCreator::Cuts rest{};  // what can't be reached from its start
  std::pair<double, double> reach{};  // along the channel, with the rest
  bool isTorn = false, findsOwnWay = false;
  // Each cut has its own stash, so that threads needn't share one. They are appended to the common
  // stash at the end.
  krTPContactInfoStash contacts;
  ::slice built{};
  // If empty, BuildSlice fills it; if filled beforehand, BuildSlice takes the ways from here
  // instead of following the tool.
  std::vector<std::vector<krToolStop>> ways{};  // of the tool, along each part of the slice
  // Points into the vector of cuts, which therefore mustn't grow once this is set.
  const ChannelCut* first = nullptr;            // of several that are alike
  double turn = 0;                              // from there, about the part
  bool isRepeated = false;                      // others have it as their first one
};

// The work runs for several cuts at once, so it may change only the cut it is given, or things
// that stand being changed by several threads.
void ForEach(std::span<ChannelCut> cuts, const std::function<void(ChannelCut&)>& work) {
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(cuts.size()),
                      [&](int32_t i) { work(cuts[static_cast<size_t>(i)]); });
}

// A channel's walls end, or begin, within a hair of each other: what runs between them is pushed aside by the
// first one, and back by the other. Straight on it stays between them, too.
void RemoveHooks(double longest, krCut& cut) {
  // A hook is a step that turns back. With centers at 0, 1 and 0.5 on a line the steps are 1 and
  // -0.5, their product is negative, and the middle one goes. Longer turns, measured along the
  // channel from the first to the third, are real ones and stay.
  const auto isHook = [&](const krToolPosition& a, const krToolPosition& b, const krToolPosition& c) {
    const auto way = b.GetSphereCenter() - a.GetSphereCenter();
    return std::abs(c.GetT() - a.GetT()) < longest && way.Dot(c.GetSphereCenter() - b.GetSphereCenter()) < 0;
  };
  for (auto end = cut.begin(); end != cut.end(); ++end) {
    // Once a middle position is gone its neighbours meet, and may form a hook themselves, so the
    // test is repeated backwards from the same end. The first and the last position are never
    // removed.
    while (end != cut.begin() && std::prev(end) != cut.begin()) {
      const auto middle = std::prev(end);
      if (!isHook(**std::prev(middle), **middle, **end)) break;
      cut.erase(middle);
    }
  }
}

constexpr double kNear = 0.25;  // of the radius, of which 3 % are left there

// What lies behind a break is left to the cuts from the other end, if there are any. On hubs these may end at
// the very place.
double GetShortestBreak(const kr5axParams& params, const krRoughingArea& area, double toolRadius) {
  // With a radius of 4 a channel that is cut from one end only gets 1 here.
  if (!area.first || !area.second) return kNear * toolRadius;
  return krImpellerParamsHelper::IsHubFinish(params) ? -1 : 0;
}

// The same for cuts that may be alike: the kind of their channel, and where they lie in it.
using Plan = std::tuple<std::optional<int>, bool, int64_t, double>;
// Places are compared in steps of a millionth, so 0.3333333 and 0.33333334 both give 333333 and
// meet under one key. Levels have to be equal exactly.
Plan GetPlan(const ChannelCut& cut) {
  return {cut.area->kind, cut.plan.isSecondArea, std::llround(cut.plan.place * 1e6), cut.plan.level};
}

// Between slices of which one is torn nothing would be left where that one has a gap. There the tool has to
// find its own way.
void MakeSlice(const krImpellerLayer& layer, const krRoughAreaSliceCreator& creator,
               const krRoughingCutCreator::Rests& rests, ChannelCut& cut) {
  const krDirRoughingArea& part = *GetPart(*cut.area, cut.plan);
  const double place = cut.plan.place;
  // Finds only a slice at exactly this place; anything between two slices has to be interpolated.
  const auto known = part.find(place);
  if (known != part.end()) {
    // Rests are kept by the address of the slice they were cut from, so only a cut that lies on
    // such a slice inherits one. Threads share the map, but only read it.
    if (const auto left = rests.find(known->second.get()); left != rests.end()) cut.rest = left->second;
  }
  const krDirRoughingArea neighbours = FindNeighbourSlices(part, place);
  const bool isWhole = !neighbours.empty() && !neighbours.IsIncomplete();
  // Tilted neighbours are used if they are whole, and also where there is nothing to tilt anew: no
  // untilted slices, or no tilter.
  if (isWhole || !part.untilted || !layer.tilter) {
    cut.slice = creator.CreateOneSidedSlice(part, place);
  } else if (known != part.end()) {
    // Channels may share slices, and several passes may have this place, while later steps move
    // positions in place. Without a copy they would do so for each other.
    cut.slice = known->second->Clone();
  } else {
    // These positions aren't tilted yet. The mark makes FindOwnWays pass them to the tilter, with
    // their cut direction set before.
    cut.slice = creator.CreateOneSidedSlice(*part.untilted, place);
    cut.findsOwnWay = true;
    for (const auto& piece : *cut.slice) {
      if (layer.cutDirection.IsSet()) (*layer.cutDirection)(*cut.slice, *piece);
    }
  }
}

// Below a shroud that's nearly all of them.
void FindOwnWays(const krImpellerLayer& layer, std::vector<ChannelCut>& cuts) {
  // The tilter gets all such cuts at once, grouped by the end of the channel they belong to. The
  // map tells under which number an end was listed.
  std::vector<krNewTilterInterface::krChannelCuts> channels;
  std::map<const krDirRoughingArea*, size_t> numbers;
  const auto getSlice = [&](const ChannelCut& cut) -> std::shared_ptr<krSlice>& {
    const krDirRoughingArea* const part = GetPart(*cut.area, cut.plan);
    const auto [number, isNew] = numbers.try_emplace(part, channels.size());
    if (isNew) {
      // Looks for the channel's other end. Only an end that was listed earlier is found, so of two
      // ends the later one refers to the earlier. A missing end is null and never listed.
      const auto there = numbers.find(cut.plan.isSecondArea ? cut.area->first.get() : cut.area->second.get());
      channels.push_back({cut.area->kind,
                          cut.area->turn,
                          cut.plan.isSecondArea,
                          there != numbers.end() ? std::optional(there->second) : std::nullopt,
                          {}});
    }
    // The reference is good only until another channel is added, so it has to be used at once.
    return channels[number->second].slices[cut.plan.place];
  };
  for (const ChannelCut& cut : cuts) {
    // Cuts with the same end and place share one entry, and the last one's slice is tilted for all
    // of them.
    if (cut.findsOwnWay) getSlice(cut) = cut.slice;
  }
  if (channels.empty()) return;
  layer.tilter->Do(channels);
  // Several levels and passes may have the same place.
  for (ChannelCut& cut : cuts) {
    // The cut whose own slice is in the entry keeps it. The others get copies, because retracting
    // to their levels changes each one differently.
    if (cut.findsOwnWay && getSlice(cut) != cut.slice) cut.slice = getSlice(cut)->Clone();
  }
}

// Between the slices of the channels, which were tilted already.
void MakeSlices(const kr5axParams& params, const krImpellerLayer& layer, double toolRadius,
                bool leavesOutUnreachable, const krRoughingCutCreator::Rests& rests,
                std::vector<ChannelCut>& cuts) {
  const krRoughAreaSliceCreator creator(layer.positionCreator);
  ForEach(cuts, [&](ChannelCut& cut) { MakeSlice(layer, creator, rests, cut); });
  FindOwnWays(layer, cuts);
  ForEach(cuts, [&](ChannelCut& cut) {
    // Other slices lost their unreachable parts before they were planned. These could only be
    // tested once tilted. Nothing is overwritten: cuts that find their own way lie on no known
    // slice, and so inherited no rest.
    if (cut.findsOwnWay && leavesOutUnreachable)
      cut.rest = cut.slice->RemoveUnreachableStuff(GetShortestBreak(params, *cut.area, toolRadius));
    // The reach is measured with the rest included. A cut and the one added for its rest then
    // agree on how far along the channel a position lies, and their offsets match where they meet.
    krSlice whole = *cut.slice;
    whole.insert(whole.end(), cut.rest.begin(), cut.rest.end());
    whole.GetExtremeTs(cut.reach.first, cut.reach.second);
  });
}

// Between tilted slices the tool leans as on them, unless something is in the way.
void FitSlices(const krImpellerLayer& layer, double tolerance, double toolRadius,
               std::span<ChannelCut> cuts) {
  constexpr double kHook = 0.05;  // along the channel, as a part of the tool's radius
  ForEach(cuts, [&](ChannelCut& cut) {
    // Cuts on the walls themselves, at 0 and 1, aren't pushed to and fro between them and keep all
    // their positions.
    const bool isBetweenWalls = cut.plan.place > 0 && cut.plan.place < 1;
    for (const auto& part : *cut.slice) {
      if (isBetweenWalls) RemoveHooks(kHook * toolRadius, *part);
      layer.positionCreator->FollowLayer(*part, tolerance);
    }
  });
  // One cut after another, unlike the loops around it. Cuts at level 0 stay on the layer.
  for (ChannelCut& cut : cuts) {
    if (!(cut.plan.level > 0)) continue;
    for (const auto& part : *cut.slice)
      layer.retractToLayer->ApplyRetract(cut.plan.level, *part, cut.plan.place <= 0.5);
  }
  // Comes last, so that cut directions and the tilter's final test see the positions where fitting
  // and retracting have left them.
  ForEach(cuts, [&](ChannelCut& cut) {
    for (const auto& part : *cut.slice) {
      if (layer.cutDirection.IsSet()) (*layer.cutDirection)(*cut.slice, *part);
    }
    if (layer.tilter) layer.tilter->TestFinalSlice(*cut.slice);
  });
}

// Only cuts at level 0 count, since raised passes leave material on the layer. The lines join
// sphere centers, so distances to them are those between tool centers. Init comes after the last
// line and before anything is measured.
cadcam::kr3dDistCalcPolyLineOpt GetMadeCuts(const std::vector<ChannelCut>& cuts) {
  cadcam::kr3dDistCalcPolyLineOpt made;
  for (const ChannelCut& cut : cuts) {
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

// Whether the cuts that were made leave less of it than is worth a way down.
bool IsCut(const krCut& part, const cadcam::kr3dDistCalcPolyLineOpt& made, double near, double shortest) {
  // Adds up the length that lies too far from the cuts. A step counts fully if both its ends do,
  // and half if one does: 4 long with one end left gives 2.
  double left = 0;
  const auto isLeft = [&](const krToolPosition::Point& place) {
    return made.Calculate(place).distance > near;
  };
  // The part mustn't be empty, as its first position is passed before the end is tested. A single
  // position has no length and leaves nothing.
  for (auto to = part.begin(), from = to++; to != part.end(); from = to++) {
    const auto &start = (*from)->GetSphereCenter(), &end = (*to)->GetSphereCenter();
    left += Distance(start, end) * (isLeft(start) + isLeft(end)) / 2;
  }
  return left < shortest;
}

// Behind a break the tool has to come down from above. There it does so last, and beside what it has cut
// before: its middle, which may not cut, stays in there. In channels that are cut from both ends only what
// lies between two breaks is left.
void AddRests(const krImpellerLayer& layer, double tolerance, double toolRadius,
              krTPContactInfoStash& contacts, std::vector<ChannelCut>& cuts) {
  // Each round looks at the cuts there were when it began, and another follows if it added some.
  // With 5 cuts and 2 added the next round begins with 7; if it adds none, the loop ends.
  for (size_t count = 0; count < cuts.size();) {
    count = cuts.size();
    // Measured at most once a round, and only if some rest needs it. What is added in a round
    // therefore serves as a neighbour only in the next one.
    std::optional<cadcam::kr3dDistCalcPolyLineOpt> made;
    const auto isBeside = [&](const std::shared_ptr<krCut>& part) {
      // Only the beginning matters, because that is where the tool comes down.
      return made->Calculate(part->front()->GetSphereCenter()).distance < toolRadius;
    };
    for (size_t i = 0; i < count; ++i) {
      const krRoughingArea& area = *cuts[i].area;
      const bool isFromBothEnds = area.first && area.second;
      if (cuts[i].rest.empty() || cuts[i].plan.level > 0) continue;
      if (isFromBothEnds && cuts[i].plan.passIndex == 0) continue;  // the way back has the same
      if (GetPart(area, cuts[i].plan)->sliceFunction) continue;     // it wants whole slices
      if (!made) made = GetMadeCuts(cuts);
      if (isFromBothEnds) {
        // Where cuts lie close the limit shrinks with them: a radius of 5 with a spacing of 2
        // gives 0.5, with a spacing of 8 it gives 1.25.
        const double spacing = area.maxWidth.value_or(toolRadius) * area.GetCutStep();
        cuts[i].rest.remove_if([&](const std::shared_ptr<krCut>& part) {
          return IsCut(*part, *made, kNear * std::min(toolRadius, spacing), kNear * toolRadius);
        });
      }
      // Copied and then emptied to keep what the slice holds besides its parts.
      const auto slice = std::make_shared<krSlice>(*cuts[i].slice);
      slice->clear();
      // Parts beside a cut move to the new slice. The others stay in the rest, as the cuts added
      // now may bring a neighbour for them in the next round.
      cuts[i].rest.remove_if([&](const std::shared_ptr<krCut>& part) {
        if (!isBeside(part)) return false;
        slice->push_back(part->Clone());
        return true;
      });
      if (slice->empty()) continue;
      // This may move the vector's elements, which is why cuts are reached by index here; the area
      // lies outside of it. The new cut has no rest of its own, so it adds nothing in later
      // rounds.
      cuts.push_back({.areaIndex = cuts[i].areaIndex,
                      .area = &area,
                      .plan = cuts[i].plan,
                      .slice = slice,
                      .reach = cuts[i].reach,
                      .contacts = contacts.MakePart()});
    }
    // Taken only now, as adding cuts would have left the span dangling.
    const std::span<ChannelCut> added = std::span(cuts).subspan(count);
    FitSlices(layer, tolerance, toolRadius, added);
    // They may begin later now.
    for (const ChannelCut& cut : added)
      cut.slice->remove_if(
          [&](const std::shared_ptr<krCut>& part) { return part->empty() || !isBeside(part); });
  }
}

// Looks for places where torn and lost cuts were to go, and no cut comes near. What lies beside others, or
// between two ends that almost meet, is cut all the same.
void FindGaps(const krImpellerLayer& layer, double toolRadius, const std::vector<ChannelCut>& cuts,
              krRoughingCutCreator::Left& left) {
  // Of the distance between cuts, which may lie closer where the channel narrows.
  constexpr double kStrip = 1.25;
  // Tells torn cuts only after they were built, since isTorn is set then.
  const auto isMissing = [](const ChannelCut& cut) {
    return cut.plan.level == 0 && (cut.isTorn || cut.slice->empty());
  };
  if (std::ranges::none_of(cuts, isMissing)) return;
  const cadcam::kr3dDistCalcPolyLineOpt made = GetMadeCuts(cuts);
  const krRoughAreaSliceCreator creator(layer.positionCreator);
  for (const ChannelCut& cut : cuts) {
    if (!isMissing(cut) || left.hasWideGaps) continue;
    // The untilted slices show where the cut would have gone had nothing been in the way.
    const auto& untilted = GetPart(*cut.area, cut.plan)->untilted;
    const auto planned = untilted ? creator.CreateOneSidedSlice(*untilted, cut.plan.place) : nullptr;
    // Without them nothing can be measured, and the cut counts as a wide gap.
    double farthest = planned ? 0 : 1e308;
    if (planned) {
      for (const auto& part : *planned) {
        for (const auto& position : *part)
          farthest = std::max(farthest, made.Calculate(position->GetSphereCenter()).distance);
      }
    }
    // With a radius of 4 and a spacing of 6, more than 3 is a gap and more than 7.5 a wide one. If
    // the width isn't known, a quarter of the radius is the limit for both. A wide gap is always a
    // gap too, so the search can stop there.
    const double spacing = cut.area->maxWidth.value_or(0) * cut.area->GetCutStep();
    left.hasGaps |= farthest > std::max(kNear * toolRadius, 0.5 * spacing);
    left.hasWideGaps |= farthest > std::max(kNear * toolRadius, kStrip * spacing);
  }
}

// Tools with a flat tip are followed along one of several alike cuts only.
void FindAlikeCuts(const krImpellerLayer& layer, double tolerance, std::vector<ChannelCut>& cuts) {
  // Without a retractor no cut gets a first one, which lets RepeatWays use the retractor unasked.
  const int sectorCount = layer.toolRetractor ? layer.toolRetractor->GetSectorCount() : 1;
  if (sectorCount < 2) return;
  std::map<Plan, krBlades> plans;
  std::map<const krBlade*, ChannelCut*> owners;
  for (ChannelCut& cut : cuts) {
    cut.slice->Filter();
    // A slice function replaces the slice when it is built, so likeness found here would say
    // nothing about what the tool follows then.
    if (!cut.area->kind || cut.slice->empty() || GetPart(*cut.area, cut.plan)->sliceFunction) continue;
    const auto blade = std::make_shared<krBlade>();
    blade->push_back(cut.slice);
    owners[blade.get()] = &cut;
    plans[GetPlan(cut)].push_back(blade);
  }
  for (const auto& [plan, blades] : plans) {
    // Only cuts with the same plan are compared, and the turn that is found leads from the first
    // one's way to this one's.
    for (const auto& [blade, repetition] :
         FindRepetitions(blades, *layer.positionCreator, sectorCount, tolerance)) {
      if (blade == repetition.first) continue;
      ChannelCut* const first = owners[repetition.first];
      first->isRepeated = true;
      owners[blade]->first = first;
      owners[blade]->turn = repetition.turn;
    }
  }
}

// The way of the first one. None where the tool leaps or its shank touches something: hubs needn't be alike
// in all channels.
std::vector<std::vector<krToolStop>> RepeatWays(const krImpellerLayer& layer, const ChannelCut& cut) {
  // Every turned stop is tested anew against this channel. One failure drops all ways of the cut,
  // and with none given BuildSlice follows the tool itself.
  const auto isFree = [&](const krToolStop& stop) {
    return !stop.isOnLeap && layer.toolRetractor->IsBodyFree(stop.tool);
  };
  std::vector<std::vector<krToolStop>> ways;
  for (const auto& way : cut.first->ways) {
    ways.push_back(TurnStops(way, *layer.positionCreator, cut.turn));
    if (!std::ranges::all_of(ways.back(), isFree)) return {};
  }
  return ways;
}

}  // namespace

krRoughingCutCreator::Left krRoughingCutCreator::CreateRoughingCuts(
    krImpellerLayer& layer, int layerIndex, interact::krUpdateHandlerExecutant& progress, pass& layerPass) {
  krRoughingAreas& areas = layer.GetRoughAreas();
  const bool leavesOutUnreachable = krResearchProject::GetBoolParam(params_, L"RemoveUnreachableAreas", true);
  Rests rests;
  // Has to come before the areas are listed and planned, because channels may lose their slices
  // here and be dropped.
  if (leavesOutUnreachable) rests = RemoveUnreachableCuts(areas);
  // A copy, so that reversing it leaves the layer as it is. It also keeps the areas alive for the
  // cuts that point to them.
  std::vector<std::shared_ptr<krRoughingArea>> order(areas.begin(), areas.end());
  const krImpellerCutParams& cutParams = krImpellerParamsHelper::GetImpellerParams(params_).GetCutParams();
  if (cutParams.GetCutOrdering() == krImpellerCutParams::CutOrdering::CoRightToLeft)
    std::ranges::reverse(order);

  const bool firstSide = krImpellerParamsHelper::IsStartFromLeadingEdge(params_);
  bool side = firstSide;
  int areaIndex = 0;
  std::vector<ChannelCut> cuts;
  for (const auto& area : order) {
    // Without that flag each channel is planned from the same side; with it the side carries over
    // from one channel to the next.
    if (!krImpellerParamsHelper::GetConnectByShortestDistanceFlag(params_)) side = firstSide;
    for (const krRoughingCut& cut :
         PlanRoughingCuts(params_, *area, {layer.layerHeight, layer.isFinalCutLayer}, side))
      cuts.push_back(
          {.areaIndex = areaIndex, .area = area.get(), .plan = cut, .contacts = contacts_.MakePart()});
    if (layer.untouchedPlaces)
      layer.untouchedPlaces->AllowSpacing(area->maxWidth.value_or(0) * area->GetCutStep());
    ++areaIndex;
  }
  MakeSlices(params_, layer, toolRadius_, leavesOutUnreachable, rests, cuts);
  // Fitting gets half of the cut tolerance, the comparison of alike cuts all of it.
  const double tolerance = 0.5 * params_.GetCutTolerance();
  FitSlices(layer, tolerance, toolRadius_, cuts);
  // Must stay ahead of FindAlikeCuts: it adds to the vector, which would invalidate the pointers
  // to first cuts.
  AddRests(layer, tolerance, toolRadius_, contacts_, cuts);
  FindAlikeCuts(layer, params_.GetCutTolerance(), cuts);
  // Counted by several threads at once.
  std::atomic<size_t> done = 0;
  const auto build = [&](ChannelCut& cut) {
    const krDirRoughingArea& part = *GetPart(*cut.area, cut.plan);
    cut.isTorn = part.IsIncomplete() || cut.slice->IsIncomplete();
    cut.built = BuildSlice(layer, part, cut.plan, cut.slice, cut.ways, cut.reach,
                           MakeAttributes(cut.plan, cut.isTorn, cut.areaIndex, layerIndex), cut.contacts);
    // Ways are kept only where a later cut is going to repeat them.
    if (!cut.isRepeated) cut.ways.clear();
    progress.SetFraction(static_cast<double>(++done) / static_cast<double>(cuts.size()));
  };
  // Two passes: all first cuts must be finished, with their ways, before others can turn these.
  ForEach(cuts, [&](ChannelCut& cut) {
    if (!cut.first) build(cut);
  });
  ForEach(cuts, [&](ChannelCut& cut) {
    if (!cut.first) return;
    cut.ways = RepeatWays(layer, cut);
    build(cut);
  });
  Left left;
  FindGaps(layer, toolRadius_, cuts, left);
  for (ChannelCut& cut : cuts) {
    // Lost cuts are dropped only now; FindGaps had to see them.
    if (cut.built.GetContList().empty()) continue;
    // The contours go with their contacts, so this comes before the slice is moved away. Done in
    // the order of the cuts, it gives the same result whichever thread was faster.
    contacts_.Append(cut.contacts, cut.built.GetContList());
    layerPass.GetSliceList().push_back(std::move(cut.built));
    left.isTorn = left.isTorn || cut.isTorn;
  }
  return left;
}

// Changes the layer's own slices and returns what it took from them, by slice. The addresses serve
// as keys, so the slices have to stay alive as long as the rests are looked up.
krRoughingCutCreator::Rests krRoughingCutCreator::RemoveUnreachableCuts(krRoughingAreas& areas) {
  Rests rests;
  for (const auto& area : areas) {
    const double shortestBreak = GetShortestBreak(params_, *area, toolRadius_);
    for (const auto& part : {area->first, area->second}) {
      if (!part) continue;
      for (const auto& [place, partSlice] : *part) {
        Cuts& rest = rests[partSlice.get()];  // channels may share slices
        // Appends, so that a second visit to a shared slice doesn't discard what the first one
        // found.
        rest.splice(rest.end(), partSlice->RemoveUnreachableStuff(shortestBreak));
      }
    }
    area->Filter();
    // Never reset here: one such channel marks all layers that follow.
    if (!area->first && !area->second) hasEmptiedAreas_ = true;
  }
  areas.Filter();
  return rests;
}

double krRoughingCutCreator::GetFeedRatePercent(const krRoughingCut& cut) const {
  const krImpellerCutParams& cutParams = krImpellerParamsHelper::GetImpellerParams(params_).GetCutParams();
  // Asked first, so a final cut that is also the first slice gets the final cut's feed rate.
  if (cut.IsFinal()) return krImpellerParamsHelper::GetFinalCutFeedratePercentage(params_);
  if (cut.index == 0 && cutParams.GetFirstSliceFeedRatePercFlg())
    return cutParams.GetFirstSliceFeedRatePercentage();
  return 100;
}

slice krRoughingCutCreator::BuildSlice(const krImpellerLayer& layer, const krDirRoughingArea& area,
                                       const krRoughingCut& cut, std::shared_ptr<krSlice> cuts,
                                       std::vector<std::vector<krToolStop>>& ways,
                                       std::pair<double, double> reach, const Attributes& attributes,
                                       krTPContactInfoStash& contacts) const {
  slice result;
  // The slice is shared with the ChannelCut, so FindGaps later sees it filtered, too. An empty
  // result makes the caller leave this cut out.
  cuts->Filter();
  if (cuts->empty()) return result;
  const auto [low, high] = reach;
  // Replaces only the local pointer; the ChannelCut keeps its own slice. The function may return
  // none.
  if (area.sliceFunction) cuts = area.sliceFunction(cuts, cut.place);
  if (!cuts) return result;

  krCutConverter converter(offsetter_, &contacts, params_.GetMaxAngleChange() * mathdef::kDegToRad);
  krCutConverter::Place place{.pivotHeight = layer.GetPointCreator()->toolCenterToTipDist,
                              .feedRatePercent = GetFeedRatePercent(cut)};
  const bool isHubFinish = krImpellerParamsHelper::IsHubFinish(params_);
  // Retracts for the cut's level. On hub finishes this goes aside, and the half of the channel in
  // which the cut lies decides which way.
  const auto placeTool = [&](const krToolPosition& position) {
    cc::krStaticPos tool = CreateToolTipFrame(*layer.GetPointCreator(), position);
    if (layer.toolRetractor && isHubFinish) {
      layer.toolRetractor->RetractAside(cut.level, cut.place <= 0.5, tool);
    } else if (layer.toolRetractor) {
      layer.toolRetractor->Retract(cut.level, tool);
    }
    return tool;
  };
  const auto follow = [&](const krCut& part) {
    return FollowTool(part, layer.toolRetractor.Get(), placeTool);
  };
  // Counts the parts that aren't empty, as ways holds none for the others.
  size_t number = 0;
  for (const auto& part : *cuts) {
    if (part->empty()) continue;
    const auto contour = misc::MakeAutoPointer<CContour>(attributes);
    // With no ways given each part adds its own. With two given, the first two parts use those.
    if (number == ways.size()) {
      ways.push_back(layer.toolRetractor && layer.tilter ? FollowEvenly(*layer.tilter, *part, follow, false)
                                                         : follow(*part));
    }
    // Refers into ways, so it holds only until the next part adds one.
    const std::vector<krToolStop>& stops = ways[number++];
    // Cuts are built in parallel, so several threads may call this at once.
    if (layer.untouchedPlaces && cut.level == 0) layer.untouchedPlaces->AddCut(stops);
    for (const auto& [position, tool, isOnLeap] : stops) {
      place.position = position.get();
      // Turned into a share of the reach: from 10 to 50, a position at 20 lies at 0.25. A reach
      // without length would divide by zero, and counts as 0.
      double offset =
          offsetter_.GetOffset(low == high ? 0 : (position->GetT() - low) / (high - low), cut.place);
      // The area's own offset comes on top, and the sum is applied along the position's hub
      // direction.
      if (area.positionFunction) offset += area.positionFunction(*position);
      place.offset = position->GetHubDir() * offset;
      converter.AddPosition(tool, place, *contour);
    }
    result.GetContList().push_back(contour);
  }
  return result;
}

}  // namespace RotConfSpace
