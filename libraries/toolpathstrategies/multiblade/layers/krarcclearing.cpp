#include "toolpathstrategies/multiblade/layers/krarcclearing.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "misc/threads/krparallelfor.h"
#include "params/kr5axparams.h"
#include "params/krimpelleradaptiveparams.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellersmoothparams.h"
#include "params/krimpellertiltparams.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/adaptive/krimpelleradaptive.h"
#include "toolpathstrategies/multiblade/adaptive/liftadaptivepaths.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/turnsbetweencuts.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;

namespace {

// Whether the channel's walls go on up to the ends of the blades there, not only to the next channel.
std::pair<bool, bool> HasFreeEnds(const krRoughingArea& area) {
  const krSlice& slice = *area.GetDirection().begin()->second;
  std::pair ends(slice.front()->isStartComplete, slice.back()->isEndComplete);
  if (slice.IsLeadingToTrailing()) std::swap(ends.first, ends.second);
  return ends;
}

struct Sampling {
  double step;        // of the positions that keep the shape
  double maxSpacing;  // between those that stay in the cut
  double tolerance;   // of straight ways between these
};

// Takes out what straight ways don't need.
void ThinOut(const Sampling& sampling, krCut& cut) {
  cut.SetHeights();
  const auto isStraight = [&](krCut::iterator from, krCut::iterator to) {
    return (*to)->GetHeight() - (*from)->GetHeight() <= sampling.maxSpacing &&
           krCut::SphereCenterInTol(from, to, sampling.tolerance);
  };
  for (auto from = cut.begin(); from != std::prev(cut.end());) {
    auto to = std::next(from);
    while (std::next(to) != cut.end() && isStraight(from, std::next(to))) ++to;
    cut.MovePositionsToReservoir(from, to);
    from = to;
  }
}

std::shared_ptr<krSlice> MakeSlice(const krToolPositionCreator& creator, const krImpPrim& path,
                                   const Sampling& sampling, bool isLink) {
  auto slice = std::make_shared<krSlice>();
  slice->SetNonCutting(isLink);
  auto cut = std::make_shared<krCut>();
  const auto add = [&](double length) {
    const krImpPrim::Place place = path.Evaluate(length);
    const auto position = std::make_shared<krToolPosition>();
    position->SetT(place.a);
    position->SetAngleAroundPart(place.b);
    position->SetNonCutting(isLink);
    creator.UpdateSphereCenter(*position, false, true, true);
    cut->push_back(position);
  };
  add(0);
  std::vector<double> joints = path.GetJoints();
  joints.push_back(path.GetLength());
  double from = 0;
  for (const double to : joints) {
    const double count = std::ceil((to - from) / sampling.step);
    for (double i = 1; i <= count; ++i) add(from + (to - from) * i / count);
    from = to;
  }
  ThinOut(sampling, *cut);
  slice->push_back(cut);
  return slice;
}

// Cuts and links by turns; missing ones are empty.
std::shared_ptr<krBlade> MakeBlade(const krToolPositionCreator& creator,
                                   const std::vector<krImpPrimPtr>& paths, const Sampling& sampling,
                                   const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress) {
  std::vector<std::shared_ptr<krSlice>> slices(paths.size());
  misc::krParallelForEach({.chunkSize = 1}, paths, [&](const auto& path, size_t i) {
    if (progress) progress->CheckAbort();
    slices[i] = path ? MakeSlice(creator, *path, sampling, i % 2 == 1) : std::make_shared<krSlice>();
  });
  auto blade = std::make_shared<krBlade>();
  blade->assign(slices.begin(), slices.end());
  return blade;
}

// What the job leaves open goes by the wheel's size.
krImpellerAdaptive::Options ReadPathOptions(const kr5axParams& job, double size) {
  const krImpellerParams& impeller = Helper::GetImpellerParams(job);
  const krImpellerAdaptiveParams& adaptive = impeller.GetAdaptiveParams();
  const krImpellerCutParams& cut = impeller.GetCutParams();
  krImpellerAdaptive::Options paths;
  paths.step = cut.GetStepover();
  paths.cornerRadius =
      research::kCutRad.Get(job, adaptive.GetCutRadiusFlg() ? adaptive.GetCutRadius() : 0.02 * size);
  paths.linkRadius =
      research::kLinkRad.Get(job, adaptive.GetStepRadiusFlg() ? adaptive.GetStepRadius() : 0.01 * size);
  paths.isReverse = Helper::IsStartFromLeadingEdge(job);
  paths.swapsSides = paths.isReverse == (cut.GetCutMethod() == krImpellerCutParams::CutMethod::CmClimb);
  return paths;
}

Sampling ReadSampling(const kr5axParams& job, double size, double calcTol) {
  Sampling sampling{0.001 * size, 0.1 * size, 0.5 * calcTol};
  if (job.GetDistanceFlag()) {
    sampling.step = std::min(sampling.step, job.GetDistance());
    sampling.maxSpacing = std::min(sampling.maxSpacing, job.GetDistance());
  }
  return sampling;
}

krAdaptiveLift ReadLift(const kr5axParams& job, double size, double leastLead) {
  const krImpellerParams& impeller = Helper::GetImpellerParams(job);
  const krImpellerAdaptiveParams& adaptive = impeller.GetAdaptiveParams();
  const double minLeadAngle = impeller.GetTiltParams().GetMinLeadAngle();
  krAdaptiveLift lift;
  // Across a channel the lead runs about 0: with this as limit, half of the floor would stay. Then the
  // tilter's own counts, and some more: tools that turn go a little beyond it, and along wide channels lifts
  // for that would add up.
  lift.minLeadAngle = minLeadAngle == 0 ? 1.2 * leastLead : minLeadAngle * mathdef::kDegToRad;
  lift.height = research::kLiftHeight.Get(job, adaptive.GetStepLiftHeight());
  lift.length = research::kLiftLen.Get(
      job, adaptive.GetStepLiftLengthFlg() ? adaptive.GetStepLiftLength() : 0.01 * size);
  return lift;
}

struct ClearedChannel {
  krImpellerAdaptive walls;
  std::shared_ptr<const krBlade> untilted, tilted, paths;  // at last they are lifted
  std::vector<krNewTilterInterface::krGap> gaps;
  double lostLength;
};

void CopyFollowedStops(const krBlade& original, krBlade& copy) {
  auto copiedSlice = copy.begin();
  for (const auto& slice : original) {
    auto copiedCut = (*copiedSlice++)->begin();
    for (const auto& cut : *slice) {
      auto copied = (*copiedCut++)->begin();
      for (const auto& position : *cut) (*copied++)->SetFollowedStop(position->GetFollowedStop());
    }
  }
}

struct UnclearedChannel {
  krRoughingArea* area;
  std::shared_ptr<krBlade>* paths;
  double room;
};

// Of alike channels the first one serves the others: better one that has no clamp beside it.
std::vector<UnclearedChannel> SortByRoom(const krRoughingAreas& areas, bool hasClamps,
                                         const krNewTilterInterface& tilter, krBlades& paths) {
  std::vector<UnclearedChannel> channels;
  paths.resize(areas.size());
  auto target = paths.begin();
  for (const auto& area : areas) {
    krNewTilterInterface::Slices slices;
    for (const auto& [place, slice] : area->GetDirection()) slices.push_back(slice);
    channels.push_back({area.get(), &*target++, hasClamps ? tilter.GetSectorCheck().GetRoom(slices) : 0});
  }
  std::ranges::stable_sort(channels, std::greater(), &UnclearedChannel::room);
  return channels;
}

// Most wheels have many channels that are alike: tools pass them all in the same way, but for cuts that
// something stands beside. Only next to the same blades, and without clamps, a tool that was followed there
// needn't be followed again. What stands out of the hub may be in one channel only: then each is lifted by
// itself.
struct ChannelRepeater {
  struct Result {
    std::shared_ptr<krBlade> paths{};  // may be missing
    double lostLength = 0;
    bool areLifted = false;
  };

  Result Repeat(const std::vector<ClearedChannel>& cleared, const krImpellerAdaptive& channel) const {
    std::vector<std::pair<const ClearedChannel*, double>> alike;
    for (const ClearedChannel& other : cleared) {
      const std::optional<double> turn = channel.FindTurn(other.walls, sameWalls);
      if (!turn || !tilter.GetSectorCheck().HasGaps(other.gaps, *turn)) continue;
      if (!areHubsAlike) {
        alike.emplace_back(&other, *turn);
        continue;
      }
      const auto paths = TurnBlade(*other.paths, *turn, creator);
      if (!hasClamps && tilter.GetSectorCheck().MeetsSameBlades(*turn))
        CopyFollowedStops(*other.paths, *paths);
      if (tilter.GetSectorCheck().AreFree({paths->begin(), paths->end()}, *turn))
        return {paths, other.lostLength, true};
      alike.emplace_back(&other, *turn);
    }
    for (const auto& [other, turn] : alike) {
      const auto untilted = TurnBlade(*other->untilted, turn, creator), paths = untilted->Clone();
      const auto tilted = TurnBlade(*other->tilted, turn, creator);
      const auto isFree = [&](const auto& slice) { return tilter.GetSectorCheck().AreFree({slice}, turn); };
      if (adaptiveTilter.RepeatBlade(*tilted, isFree, *paths))
        return {paths, MeasureLostLength(untilted->GetWays(), paths->GetWays(), toolRadius)};
    }
    return {};
  }

  const krToolPositionCreator& creator;
  const krNewTilterInterface& tilter;
  const krAdaptiveTilter& adaptiveTilter;
  double toolRadius, sameWalls;
  bool hasClamps, areHubsAlike;
};

}  // namespace

std::shared_ptr<const cc::krCollOpMeshSet> krArcClearing::MakeHolderChecker() const {
  cc::krCollOpPartsParams holder = tool_.MakeLoweredToolBlock();
  holder.checkCuttingPart = holder.checkTip = holder.checkShoulder = false;
  // Where a thin shank had room beside a wall, the flutes below it have none.
  cc::krCollOpPartsParams parts = holder;
  const auto getReach = [&](int toolParts) { return task_.GetTool()->GetBoundingBox(toolParts).max.x; };
  parts.checkCuttingPart = parts.checkTip =
      getReach(cadcam::NonCuttingPart) < getReach(cadcam::CuttingPart) - task_.GetCalcTol();
  const auto checker = std::make_shared<cc::krCollOpMeshSet>(task_.GetTool(), parts);
  const auto add = [&](const krWheel::CollMesh& mesh, double offset, const cc::krCollOpPartsParams& checked) {
    checker->AddMesh(mesh, {task_.GetCalcTol(), offset, offset}, task_.GetCalcTol(), checked);
  };
  for (const auto& surfaces :
       {task_.GetSurfaces({krWheel::Blades}), task_.GetClamps(), task_.GetSurfaces({krWheel::Hub})}) {
    for (const krWheel::Surface& surface : surfaces)
      add(surface.mesh, surface.clearance, surface.kind == krWheel::Hub ? holder : parts);
  }
  if (tilting_.GetStock()) add(tilting_.GetStock(), 0, holder);
  return checker;
}

krAdaptiveTilter krArcClearing::MakeAdaptiveTilter(const krImpellerLayer& layer) const {
  const kr5axParams& job = task_.GetParams();
  krAdaptiveTilter::Options options;
  options.tilter = layer.tilter;
  options.cutDirection = layer.cutDirection;
  options.isReverse = Helper::IsStartFromLeadingEdge(job);
  options.hasSeparateEnds =
      research::k4plus1.Get(job, task_.impellerParams.GetTiltParams().GetAdaptiveTiltingMode() ==
                                     krImpellerTiltParams::AdaptiveTiltingMode::Atm4Plus1Axis);
  options.smoothingLength =
      0.01 * task_.impellerParams.GetSmoothParams().GetSideTiltSmoothPercentage() * task_.GetSize();
  return krAdaptiveTilter(options);
}

void krArcClearing::DoCreateAdaptiveRoughCuts(krImpellerLayer& layer) const {
  const kr5axParams& job = task_.GetParams();
  krImpellerAdaptive::Options paths = ReadPathOptions(job, task_.GetSize());
  paths.toolRadius = task_.GetToolRadius();
  const Sampling sampling = ReadSampling(job, task_.GetSize(), task_.GetCalcTol());
  const krAdaptiveTilter tilter = MakeAdaptiveTilter(layer);
  krAdaptiveLift lift = ReadLift(job, task_.GetSize(), krLayerTilting::kLeastAdaptiveLead);
  lift.tolerance = 0.5 * task_.GetCalcTol();
  lift.holder = MakeHolderChecker();
  lift.tilter = layer.tilter.Get();
  // Below the limit the lifted tool would dive again.
  krNewTilterInterface liftedTilter = *layer.tilter;
  liftedTilter.SetMinLeadAngle(lift.minLeadAngle);

  const krWheel& wheel = *task_.GetWheel();
  const ChannelRepeater repeater{*tool_.positionCreator,
                                 *layer.tilter,
                                 tilter,
                                 task_.GetToolRadius(),
                                 0.5 * task_.GetCalcTol(),  // what cuts keep clear of walls is no less
                                 !task_.GetClamps().empty(),
                                 !wheel.GetMesh(krWheel::Rims) && !wheel.checksFullToolAgainstHub};
  std::vector<ClearedChannel> cleared;
  double allLost = 0;
  for (const auto& [area, target, room] :
       SortByRoom(layer.GetRoughAreas(), repeater.hasClamps, *layer.tilter, layer.adaptivePaths)) {
    krImpellerAdaptive channel(layer.contour);
    channel.Do(*area);
    const auto [hasFreeStart, hasFreeEnd] = HasFreeEnds(*area);
    // The ball has left the channel a radius before its centre is clear of the blades.
    const double outrun = task_.GetToolRadius() - task_.info.GetBladeOffset();
    paths.extendLow = 0.2 * paths.step - (paths.isReverse && hasFreeStart ? outrun : 0);
    paths.extendHigh = 0.2 * paths.step - (!paths.isReverse && hasFreeEnd ? outrun : 0);
    channel.BuildWalls(paths);
    auto [blade, lostLength, areLifted] = repeater.Repeat(cleared, channel);
    if (!blade) {
      blade = MakeBlade(*tool_.positionCreator, channel.CreatePaths(), sampling, task_.progress);
      blade->Filter();
      const auto untilted = blade->Clone();
      tilter.TiltBlade(*blade);
      lostLength = MeasureLostLength(untilted->GetWays(), blade->GetWays(), task_.GetToolRadius());
      cleared.push_back({channel, untilted, blade->Clone(), blade,
                         layer.tilter->GetSectorCheck().FindGaps({untilted->begin(), untilted->end()},
                                                                 {blade->begin(), blade->end()}),
                         lostLength});
    }
    if (!areLifted) {
      LiftAdaptivePaths(*tool_.positionCreator, *tool_.staticPosCreator, lift, *blade);
      // Where a cut turns back, lifts leave less of the way on which the tool turns.
      SpreadTurnsBetweenCuts(liftedTilter, *blade, kSharpTurn);
    }
    *target = blade;
    allLost += lostLength;
    task_.AdvanceProgress(1);
  }
  layer.adaptivePointCreator = tool_.staticPosCreator;
  layer.GetRoughAreas().clear();
  // In place of the walls. Lifted tools go other ways than were planned.
  layer.plan.length = allLost + layer.MeasureLength();
}

}  // namespace RotConfSpace
