/*
 * Builds a slice for each channel cut, in parallel, and appends those with contours to the pass in
 * the order of the layer's cuts. Cuts are grouped by likeness first; the first of a group has its
 * tool ways searched for, and the others take them over, turned, where the tool passes alike. Each
 * cut writes to its own slice and its own part of the contacts, and these are joined at the end,
 * one after the other. BuildSlice serves both cases, as it searches only for ways it isn't given.
 */
#include "toolpathstrategies/multiblade/output/krchannelcutconverter.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "toolpathstrategies/multiblade/output/alikeways.h"
#include "toolpathstrategies/multiblade/tool/followtool.h"
#include "toolpathstrategies/multiblade/tool/kruntouchedplaces.h"

namespace RotConfSpace {

namespace {

using Attributes = cadcam::krTPGenericAttributes;

Attributes MakeAttributes(const krChannelCut& channelCut, int layerIndex) {
  const krPlannedCut& cut = channelCut.plan;
  // A cut lies at a wall by its place, 0 or 1 up to rounding, or by its kind: at 0.98, a
  // FinalSecondWall still gets LeftSide.
  const auto isWall = [&](double place, krPlannedCut::Kind kind) {
    return std::abs(cut.place - place) <= 1e-12 || cut.kind == kind;
  };
  Attributes attributes;
  attributes.SetAttribute<Attributes::StartNearLeadingEdge>(cut.isSecondArea);
  attributes.SetAttribute<Attributes::StartNearTrailingEdge>(!cut.isSecondArea);
  attributes.SetAttribute<Attributes::FirstSlice>(cut.index == 0);
  attributes.SetAttribute<Attributes::RightSide>(isWall(0, krPlannedCut::Kind::FinalFirstWall));
  attributes.SetAttribute<Attributes::LeftSide>(isWall(1, krPlannedCut::Kind::FinalSecondWall));
  attributes.SetAttribute<Attributes::Incomplete>(channelCut.isTorn);
  attributes.SetAttribute<Attributes::SliceIndex>(cut.number);
  attributes.SetAttribute<Attributes::PassIndex>(cut.passIndex);
  attributes.SetAttribute<Attributes::ChannelIndex>(channelCut.channelIndex);
  attributes.SetAttribute<Attributes::LayerIndex>(layerIndex);
  attributes.SetAttribute<Attributes::FinalCut>(cut.IsFinal());
  attributes.SetAttribute<Attributes::ShiftedLevel>(cut.kind == krPlannedCut::Kind::ShiftedLevel);
  return attributes;
}

// What is made of a channel's cut.
struct BuiltCut {
  const krChannelCut& cut;
  krTPContactInfoStash contacts;
  ::slice built{};
  std::vector<std::vector<krToolStop>> ways{};  // of the tool, along each part of the slice
  double turn = 0;                              // about the part, from the first one of its kind
  bool servesOthers = false;                    // as the first one
};

// Tools with a flat tip are followed along one cut of each kind only.
std::vector<krKind<BuiltCut*>> FindAlikeCuts(const krImpellerLayer& layer, double tolerance,
                                             std::vector<BuiltCut>& cuts) {
  std::vector<krKind<BuiltCut*>> kinds;
  std::map<std::pair<krRoughingArea::CutKind, double>, krBlades> plans;  // with their level
  std::map<const krBlade*, BuiltCut*> owners;
  for (BuiltCut& built : cuts) {
    const krChannelCut& cut = built.cut;
    // Cuts without a kind are compared with no others and form a group of their own.
    if (!cut.kind) {
      kinds.push_back({&built});
      continue;
    }
    // The comparison works on blades, so each cut is wrapped as a blade of one slice, and owners
    // leads back from it to the cut. Only cuts of the same kind and exactly the same level are
    // compared.
    const auto blade = std::make_shared<krBlade>();
    blade->push_back(cut.slice);
    owners[blade.get()] = &built;
    plans[{*cut.kind, cut.plan.level}].push_back(blade);
  }
  for (const auto& [plan, blades] : plans) {
    for (const krBladeKind& kind : FindAlikeForTips(blades, layer, tolerance)) {
      kinds.emplace_back();
      for (const auto& [blade, turn] : kind) {
        kinds.back().push_back(owners[blade.get()]);
        kinds.back().back()->turn = turn;
      }
      // The first one has to keep its ways until the others have taken them over.
      kinds.back()[0]->servesOthers = kind.size() > 1;
    }
  }
  return kinds;
}

// The way of the first one. None where the tool would pass otherwise here.
std::vector<std::vector<krToolStop>> RepeatWays(const krImpellerLayer& layer, const BuiltCut& first,
                                                double turn) {
  const auto& retractor = layer.GetPointCreator()->retractor;
  std::vector<std::vector<krToolStop>> ways;
  for (const auto& there : first.ways) {
    const auto& way = ways.emplace_back(TurnStops(there, *layer.positionCreator, turn));
    for (size_t i = 0; i < way.size(); ++i) {
      const size_t before = i > 0 ? i - 1 : 0;
      // At the first stop the step has no length. A single step that passes otherwise discards all
      // ways of the cut, and the empty result tells the caller to have them searched for.
      if (!retractor->PassesAlike({way[before].tool, way[i].tool}, {there[before].tool, there[i].tool},
                                  way[i].isOnLeap))
        return {};
    }
  }
  return ways;
}

}  // namespace

void krChannelCutConverter::AddCuts(const krImpellerLayer& layer, int layerIndex,
                                    interact::krUpdateHandlerExecutant& progress, pass& layerPass) {
  std::vector<BuiltCut> cuts;
  // All are added before FindAlikeCuts takes pointers to the elements; growing the vector later
  // would break these.
  for (const krChannelCut& cut : layer.channelCuts) cuts.push_back({cut, contacts_.MakePart()});
  const std::vector<krKind<BuiltCut*>> kinds = FindAlikeCuts(layer, params_.GetCutTolerance(), cuts);
  std::atomic<size_t> done = 0;
  const auto build = [&](BuiltCut* cut) {
    cut->built = BuildSlice(layer, cut->cut, MakeAttributes(cut->cut, layerIndex), cut->ways, cut->contacts);
    // Only ways that others still have to repeat are needed after this; dropping the rest frees
    // their memory early.
    if (!cut->servesOthers) cut->ways.clear();
    progress.SetFraction(static_cast<double>(++done) / static_cast<double>(cuts.size()));
  };
  const auto buildAll = [&](const std::vector<BuiltCut*>& some) {
    misc::krParallelForEach({.chunkSize = 1}, some, build);
  };
  const auto repeat = [&](BuiltCut* other, size_t kind) {
    other->ways = RepeatWays(layer, *kinds[kind][0], other->turn);
    if (other->ways.empty()) return false;
    build(other);
    return true;
  };
  // Cuts that couldn't be repeated come here with empty ways, which makes BuildSlice search for
  // them.
  for (const auto& others : RepeatFirstOnes(kinds, buildAll, repeat)) buildAll(others);
  // Goes by the order of the cuts, whichever thread finished first. The contacts are appended
  // before the slice is moved away, as Append still needs its contours.
  for (BuiltCut& cut : cuts) {
    if (cut.built.GetContList().empty()) continue;
    contacts_.Append(cut.contacts, cut.built.GetContList());
    layerPass.GetSliceList().push_back(std::move(cut.built));
  }
}

double krChannelCutConverter::GetFeedRatePercent(const krPlannedCut& cut) const {
  const krImpellerCutParams& cutParams = krImpellerParamsHelper::GetImpellerParams(params_).GetCutParams();
  // Finality goes first: a final cut with index 0 gets the final percentage, not that of the first
  // slice.
  if (cut.IsFinal()) return krImpellerParamsHelper::GetFinalCutFeedratePercentage(params_);
  if (cut.index == 0 && cutParams.GetFirstSliceFeedRatePercFlg())
    return cutParams.GetFirstSliceFeedRatePercentage();
  return 100;
}

slice krChannelCutConverter::BuildSlice(const krImpellerLayer& layer, const krChannelCut& channelCut,
                                        const Attributes& attributes,
                                        std::vector<std::vector<krToolStop>>& ways,
                                        krTPContactInfoStash& contacts) const {
  slice result;
  const krPlannedCut& cut = channelCut.plan;
  const auto [low, high] = channelCut.reach;
  krCutConverter converter(offsetter_, &contacts, params_.GetMaxAngleChange() * mathdef::kDegToRad);
  krCutConverter::Place place{.pivotHeight = layer.GetPointCreator()->toolCenterToTipDist,
                              .feedRatePercent = GetFeedRatePercent(cut)};
  krCutConverter::Options options{.level = cut.level};
  // Set for hub finishing only; left unset, FindWay uses the plain Retract. A cut at 0.3 gets
  // true, one at 0.7 false.
  if (krImpellerParamsHelper::IsHubFinish(params_)) options.goesToLargerAngles = cut.place <= 0.5;
  size_t number = 0;
  for (const auto& part : *channelCut.slice) {
    // Empty parts are passed over without being counted, so that ways[number] belongs to the same
    // part when the ways come from another cut.
    if (part->empty()) continue;
    const auto contour = misc::MakeAutoPointer<CContour>(attributes);
    if (number == ways.size())
      ways.push_back(krCutConverter::FindEvenWay(layer, *part, options, false).stops);
    const std::vector<krToolStop>& stops = ways[number++];
    if (layer.untouchedPlaces && cut.level == 0) layer.untouchedPlaces->AddCut(stops);
    for (const auto& [position, tool, isOnLeap] : stops) {
      place.position = position.get();
      // The offset depends on how far along the reach the stop lies: with a reach from 0.2 to 0.8,
      // T = 0.35 gives 0.25. A reach of no length counts as its start, which avoids a division by
      // zero.
      double offset =
          offsetter_.GetOffset(low == high ? 0 : (position->GetT() - low) / (high - low), cut.place);
      if (channelCut.getLift) offset += channelCut.getLift(*position);
      place.offset = position->GetHubDir() * offset;
      converter.AddPosition(tool, place, *contour);
    }
    result.GetContList().push_back(contour);
  }
  return result;
}

}  // namespace RotConfSpace
