#include "toolpathstrategies/multiblade/tilting/krslicetilter.h"

#include <algorithm>

#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/followtip.h"
#include "toolpathstrategies/multiblade/tilting/leaning.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/turnevenly.h"
#include "toolpathstrategies/multiblade/tilting/turnsbetweencuts.h"

namespace RotConfSpace {
namespace {

// So many times farther from a collision tools may have to begin to turn, to get to its better side.
constexpr double kEarlySwell = 10;
// So many short ways are only lost where no direction is free, however the tool comes there.
constexpr double kWideGap = 8;

// All that layers of one job may differ in.
misc::krSha1 MakeCacheKey(const krNewTilter& tilter, const krNewTilter::krRun& run) {
  const krNewTilterParams& params = tilter.GetParams();
  misc::krSha1 key = params.layerMeshes;
  params.AddTo(key);
  run.AddTo(key);
  key.CalcValues(params.staticPosCreator ? params.staticPosCreator->toolCenterToTipDist : 0,
                 params.contactFinder.IsSet());
  const std::string checker =
      params.collisionChecker ? misc::ToNarrowString(params.collisionChecker->GetCacheKey()) : "";
  key.Calc(checker.data(), checker.size());
  return key;
}

// Whether anything of a slice is as it was given, because it lay far from all collisions.
bool KeepsDirections(const krSlice& slice) {
  return std::ranges::any_of(slice, [](const std::shared_ptr<krCut>& cut) {
    return std::ranges::any_of(*cut, [](const auto& position) { return position->keepsDirection; });
  });
}

// That of the tool where the slice comes nearest to a place.
krToolPosition::Point GetDirectionNear(const krSlice& slice, const krToolPosition::Point& place) {
  krToolPosition::Point direction;
  double least = 1e308;
  for (const auto& cut : slice) {
    const krToolPosition* last = nullptr;
    for (const auto& to : *cut) {
      const krToolPosition& from = last ? *last : *to;
      const auto way = to->GetSphereCenter() - from.GetSphereCenter(), aside = place - from.GetSphereCenter();
      const double share = std::clamp(aside.Dot(way) / std::max(way.SquaredLength(), 1e-30), 0.0, 1.0);
      if (const double distance = (aside - way * share).SquaredLength(); distance < least) {
        least = distance;
        direction = from.GetToolDir() * (1 - share) + to->GetToolDir() * share;
      }
      last = to.get();
    }
  }
  return direction.Normalized();
}

// A copy of some pieces of a slice, with the directions of that one.
std::shared_ptr<krSlice> TakeDirections(const krSlice& slice, const krSlice& pieces) {
  const auto copy = pieces.Clone();
  for (const auto& cut : *copy) {
    for (const auto& position : *cut) {
      position->SetToolDir(GetDirectionNear(slice, position->GetSphereCenter()));
      krToolPositionCreator::UpdateToolDirReverse(*position);
    }
  }
  return copy;
}

// A copy of a slice with given directions, but for places that some pieces of it have lost. These are marked,
// and keep theirs.
std::shared_ptr<krSlice> KeepLostPlaces(const krSlice& pieces, const krSlice& given, const krSlice& slice) {
  const auto isLost = [&](const krToolPosition& position) {
    return std::ranges::none_of(pieces, [&](const auto& piece) {
      return std::ranges::any_of(
          *piece, [&](const auto& other) { return other->GetSphereCenter() == position.GetSphereCenter(); });
    });
  };
  const auto copy = TakeDirections(given, slice);
  auto turned = copy->begin();
  for (const auto& cut : slice) {
    auto place = (*turned++)->begin();
    for (const auto& position : *cut) {
      const bool isKept = isLost(*position);
      if (isKept) *place = position->Clone();
      (*place++)->keepsDirection = isKept;
    }
  }
  return copy;
}

// What it costs to lean away from the given directions, and to come to each cut.
double GetCost(const krSlice& slice, const krSlice& given, double wheelSize) {
  double cost = kParting * wheelSize * static_cast<double>(slice.size());
  for (const auto& cut : slice) {
    cut->SetHeights();
    double last = 0;
    for (const auto& position : *cut) {
      const auto away = position->GetToolDir() - GetDirectionNear(given, position->GetSphereCenter());
      cost += away.SquaredLength() * (position->GetHeight() - last);
      last = position->GetHeight();
    }
  }
  return cost;
}

bool TiltEachCut(const krNewTilter& tilter, const krNewTilter::krRun& run, krSlice& slice) {
  bool areFree = true;
  for (auto cut = slice.begin(); cut != slice.end(); ++cut) areFree &= tilter.TiltCut(slice, cut, run);
  return areFree;
}

}  // namespace

void krSliceTilter::TiltSliceKeepingEnds(krSlice& slice, bool keepEnds, double clearance) const {
  TiltUnlessCached(slice, {.keepMarks = keepEnds, .clearance = clearance});
}

void krSliceTilter::TiltLink(krSlice& slice) const {
  TiltUnlessCached(slice, {.keepMarks = true, .isWholeOrNothing = true});
}

std::shared_ptr<krCut> krSliceTilter::TiltAlongTip(const krCut& cut, const krTipWay& way) const {
  krSlice slice;
  slice.push_back(cut.Clone());
  TiltEachCut(tilter_,
              {.keepMarks = true,
               .staysNearGiven = true,
               .isWholeOrNothing = true,
               .tipWay = &way,
               .turnsFreeCut = true},
              slice);
  return slice.IsIncomplete() || slice.size() != 1 || slice.front()->empty() ? nullptr : slice.front();
}

bool krSliceTilter::TestSlice(krSlice& slice) const {
  return TiltUnlessCached(slice, {.checkFirst = true});
}

bool krSliceTilter::Adapt(krSlice& slice) const {
  // Between its neighbours a slice counts as long as they are.
  const double length = slice.GetLength();
  const krSliceMeasures before = Measure(slice);
  TestSlice(slice);
  slice.Filter();
  const krSliceMeasures after = Measure(slice);
  // Where a cut is torn anyway, its last position may just be free in one sector and not in another.
  const double mayLose = GetShortWay() * static_cast<double>(before.pieces);
  return after.pieces == before.pieces && after.isTorn == before.isTorn && after.length >= length - mayLose &&
         after.sharpestTurn <= std::max(before.sharpestTurn, kTurnOnTheSpot);
}

bool krSliceTilter::TestFinalSlice(krSlice& slice) const {
  krNewTilterParams params = tilter_.GetParams();
  params.levelsFinalCuts = false;
  const krSliceTilter slower(params);
  for (const auto& cut : slice) LevelSharpTurns(slower.GetShortWay(), *cut);
  const auto original = slice.Clone();
  const auto turnsOnTheSpot = [&] { return slower.Measure(slice).sharpestTurn > kTurnOnTheSpot; };
  const auto retry = [&](const krNewTilter::krRun& run) {
    const auto retried = original->Clone();
    slower.TiltOnFinerMaps(*retried, run);
    if (IsBetterBetweenOthers(slower.Measure(*retried), slower.Measure(slice))) slice = *retried;
  };
  const bool isFree = TiltOnFinerMaps(slice, {.checkFirst = true});
  // Below leaning walls a flat tip lies farther aside the slower it turns, and misses more of the hub. Along
  // blades the mill cuts with its side, too, which stays behind where its tip doesn't.
  const bool lagsBesideBlade = params.swarfTilt && params.tipDescent > 0 && turnsOnTheSpot();
  if (!isFree && lagsBesideBlade) retry({.checkFirst = true});
  // Beside walls that turn away from each other, how the tool leans there may be of no use between them.
  if (!params.swarfTilt && turnsOnTheSpot()) retry({});
  return isFree;
}

bool krSliceTilter::TiltUnlessCached(krSlice& slice, const krNewTilter::krRun& run) const {
  // The key would tell another way of the tip by its address alone.
  if (!cache_ || run.tipWay || tilter_.GetParams().IsDrawn()) return TiltOnFinerMaps(slice, run);
  return cache_->Run(MakeCacheKey(tilter_, run), slice,
                     [&](krSlice& tilted) { return TiltOnFinerMaps(tilted, run); });
}

bool krSliceTilter::TiltOnFinerMaps(krSlice& slice, const krNewTilter::krRun& run) const {
  // Others spread the turns, or know where flat tips turn.
  if (run.keepMarks || tilter_.GetParams().tipDescent > 0) return TiltSpreadingTurns(slice, run);
  const auto original = slice.Clone();
  const bool areFree = TiltSpreadingTurns(slice, run);
  if (areFree) return true;
  const krSliceMeasures measures = Measure(slice);
  if (measures.sharpestTurn <= kTurnOnTheSpot) return false;
  // Finer maps may show a way between obstacles that is narrower than their rows.
  krNewTilterParams params = tilter_.GetParams();
  const auto& rows = params.mapCreator->GetSectorTable().GetRows();
  params.mapCreator = misc::MakeAutoPointer<collMap::krTiltRotaryMapCreator>(
      *params.mapCreator, 2 * static_cast<uint32_t>(rows.size()));
  krSliceTilter(params).TiltSpreadingTurns(*original, run);
  if (IsBetterOnFinerMaps(Measure(*original), measures)) slice = *original;
  return false;
}

bool krSliceTilter::TiltSpreadingTurns(krSlice& slice, const krNewTilter::krRun& run) const {
  const krNewTilterParams& params = tilter_.GetParams();
  const bool goesToBlade = params.contactFinder && params.staticPosCreator->bladeApproach;
  const auto original = goesToBlade && !run.keepMarks && slice.size() == 1 ? slice.Clone() : nullptr;
  const bool areFree = TiltTurningMore(slice, run);
  if (areFree || run.keepMarks) return areFree;  // nothing has changed, or others spread the turns
  for (const auto& cut : slice) {
    if (GetSharpestTurn(GetShortWay(), *cut, cut->EndsAtStart()) <= kTurnOnTheSpot) continue;
    SpreadTurns(*this, *cut, kSharpTurn);
    if (params.tipDescent > 0) continue;  // where flat tips turn is known when they have been placed
    for (const bool isAtStart : {false, true}) {
      const double shred = kShredWays * GetShortWay();
      if (LeaveTurnsToGap(FindTurnsOnTheSpot(GetShortWay(), *cut), isAtStart,
                          isAtStart ? shred : cut->GetLength() - shred, *cut))
        SpreadTurns(*this, *cut, kSharpTurn);
    }
  }
  if (original) TurnTipEvenly(*original, run, slice);
  return areFree;
}

void krSliceTilter::TurnTipEvenly(const krSlice& original, const krNewTilter::krRun& run,
                                  krSlice& slice) const {
  constexpr int kMostTries = 5;
  // The ball's turns are planned so that those of the tip are no sharper.
  if (slice.size() != 1 || Measure(slice).sharpestTurn <= kTurnOnTheSpot) return;
  krFollowedTip first = FollowTip(tilter_, *slice.front());
  krTipWay way = first.GetWay();
  double sharpest = first.GetSharpestTurn(slice.front()->EndsAtStart());
  for (int i = 0; i < kMostTries && sharpest > kSharpTurn; ++i) {
    krNewTilter::krRun evenly = run;
    evenly.tipWay = &way;
    const auto retried = original.Clone();
    TiltEachCut(tilter_, evenly, *retried);
    if (!IsAsWholeAlongTip(Measure(*retried), Measure(slice))) return;
    krFollowedTip tip = FollowTip(tilter_, *retried->front());
    // As the tool leans otherwise, its tip goes otherwise, and might do so to and fro.
    way = krTipWay::GetMean(tip.GetWay(), way);
    const double turn = tip.GetSharpestTurn(retried->front()->EndsAtStart());
    if (turn >= sharpest) continue;
    sharpest = turn;
    slice = *retried;
  }
}

bool krSliceTilter::TurnsTipEvenly(const krSlice& slice) const {
  const krNewTilterParams& params = tilter_.GetParams();
  if (params.tipDescent == 0 || Measure(slice).sharpestTurn <= kSharpTurn) return true;
  // How much shorter its way will be is only known roughly, unless it's followed.
  return params.contactFinder && params.staticPosCreator->bladeApproach &&
         std::ranges::all_of(slice, [&](const auto& cut) {
           return FollowTip(tilter_, *cut).GetSharpestTurn(cut->EndsAtStart()) <= kSharpTurn;
         });
}

void krSliceTilter::StayNearGiven(const krSlice& given, const krNewTilter::krRun& run, krSlice& slice) const {
  constexpr double kLeastShare = 0.03;
  const double share = GetNeedlessShare(tilter_, slice, given);
  if (share < kLeastShare) return;
  krNewTilter::krRun nearer = run;
  nearer.staysNearGiven = true;
  krNewTilterParams params = tilter_.GetParams();
  params.swellDistance *= kEarlySwell;
  const krNewTilter tilter(params);
  auto retried = given.Clone();
  const krSliceMeasures measures = Measure(slice);
  TiltEachCut(tilter, nearer, *retried);
  if (IsShorter(Measure(*retried), measures)) {
    // At places that are narrower than maps tell, and that it has passed all the same.
    retried = KeepLostPlaces(*retried, given, slice);
    nearer.keepMarks = true;
    TiltEachCut(tilter, nearer, *retried);
  }
  if (IsAsGoodNearGiven(Measure(*retried), measures, params.keepCutEnds) &&
      GetCost(*retried, given, GetImpellerSize()) < GetCost(slice, given, GetImpellerSize()) &&
      TurnsTipEvenly(*retried))
    slice = *retried;
}

void krSliceTilter::KeepPiecesNearGiven(const krSlice& given, const krNewTilter::krRun& run,
                                        krSlice& slice) const {
  krSlice alone = slice;
  for (auto piece = slice.begin(); piece != slice.end(); piece = slice.erase(piece)) {
    alone.assign(1, *piece);
    StayNearGiven(*TakeDirections(given, alone), run, alone);
    slice.insert(piece, alone.begin(), alone.end());
  }
}

bool krSliceTilter::TiltTurningMore(krSlice& slice, const krNewTilter::krRun& run) const {
  krNewTilterParams params = tilter_.GetParams();
  const bool hasGivenDirections = params.swarfTilt;
  if (!(hasGivenDirections || run.checkFirst) || slice.IsIncomplete())
    return TiltEachCut(tilter_, run, slice);
  // Given directions may turn sharply, too.
  if (hasGivenDirections && !params.keepCutEnds && !run.keepMarks) {
    for (const auto& cut : slice) LevelSharpTurns(GetShortWay(), *cut);
  }
  const auto original = slice.Clone();
  const bool areFree = TiltEachCut(tilter_, run, slice);
  // Given directions may leave no way past what stands beside the cut, or only a sharp turn. Then more of it
  // is turned, all of it, and at last whatever was given.
  struct Attempt {
    double swellDistance;
    bool staysNearGiven;
  };
  bool isAllTurned = !KeepsDirections(slice);
  for (const Attempt& attempt :
       {Attempt{kEarlySwell * params.swellDistance, true}, Attempt{1e308, true}, Attempt{1e308, false}}) {
    const krSliceMeasures now = Measure(slice);
    const bool mayGetWhole = now.isTorn && original->GetLength() - now.length < kWideGap * GetShortWay();
    if (!mayGetWhole && now.sharpestTurn <= kTurnOnTheSpot) break;
    if ((areFree || isAllTurned) && attempt.staysNearGiven) continue;  // the same would come of it again
    if (!hasGivenDirections && !attempt.staysNearGiven) break;
    params.swellDistance = attempt.swellDistance;
    params.swarfTilt = hasGivenDirections && attempt.staysNearGiven;
    const auto retried = original->Clone();
    TiltEachCut(krNewTilter(params), run, *retried);
    isAllTurned = !KeepsDirections(*retried);
    if (IsBetterTurned(Measure(*retried), now)) slice = *retried;
  }
  if (!hasGivenDirections || areFree || run.keepMarks) return areFree;
  if (!slice.IsIncomplete()) {
    StayNearGiven(*original, run, slice);
  } else if (!params.keepCutEnds) {  // beside a gap, what was given isn't free and can't be kept
    KeepPiecesNearGiven(*original, run, slice);
  }
  return false;
}

void krSliceTilter::SetMinLeadAngle(double angle) {
  krNewTilterParams params = tilter_.GetParams();
  params.minLeadAngle = angle;
  tilter_ = krNewTilter(params);
}

void krSliceTilter::SetTiltMethods(uint32_t methods) {
  krNewTilterParams params = tilter_.GetParams();
  params.tiltMethods = methods;
  tilter_ = krNewTilter(params);
}

}  // namespace RotConfSpace
