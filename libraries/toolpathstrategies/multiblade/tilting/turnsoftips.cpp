#include "toolpathstrategies/multiblade/tilting/turnsoftips.h"

#include <iterator>

#include "toolpathstrategies/multiblade/tilting/followtip.h"

namespace RotConfSpace {
namespace {

constexpr double kTipReaches[] = {0.1, 0.3};  // to both sides of a turn, as parts of the wheel's size

// Gives the stretch other positions, if the tool turns less on them. Returns how far it turns then.
double TurnLess(const krSliceTilter& tilter, const krFollowCut& follow, krCut& stretch) {
  constexpr int kMostTries = 4;
  constexpr double kLess = 0.97;  // of a turn, that is worth another path
  const krCut given = stretch;
  stretch.SetHeights();
  if (!(stretch.GetLength() > 0)) return 0;
  krFollowedTip before = tilter.MeasureTip(follow(stretch));
  double sharpest = before.GetSharpestTurn();
  krTipWay way = before.GetWay();
  for (int i = 0; i < kMostTries && sharpest > kSharpTurn; ++i) {
    const std::shared_ptr<krCut> tilted = tilter.TiltAlongTip(given, way);
    if (!tilted) break;
    tilted->SetHeights();
    krFollowedTip tip = tilter.MeasureTip(follow(*tilted));
    // As the tool leans otherwise, its tip goes otherwise, and might do so to and fro.
    way = krTipWay::GetMean(tip.GetWay(), way);
    const double turn = tip.GetSharpestTurn();
    if (turn >= kLess * sharpest) continue;
    sharpest = turn;
    stretch = *tilted;
  }
  return sharpest;
}

// Tilts a stretch beside the turn anew, and a longer one if the tool still turns on the spot.
void SpreadTurn(const krSliceTilter& tilter, const krFollowCut& follow, const krTurn& turn, bool keepsEnds,
                krCut& cut) {
  for (const double reach : kTipReaches) {
    const double beside = reach * tilter.GetImpellerSize();
    const auto first = cut.AdvanceToHeight(cut.begin(), turn.from - beside);
    auto end = std::next(cut.AdvanceToHeight(first, turn.to + beside));
    if (end != cut.end()) ++end;
    krCut stretch;
    stretch.assign(first, end);
    for (const auto& position : stretch) position->keepsDirection = false;
    stretch.front()->keepsDirection = first != cut.begin() || (keepsEnds && cut.isStartComplete);
    stretch.back()->keepsDirection = end != cut.end() || (keepsEnds && cut.isEndComplete);
    const bool isAll = stretch.size() == cut.size();
    const double sharpest = TurnLess(tilter, follow, stretch);
    cut.splice(cut.erase(first, end), stretch);
    cut.SetHeights();
    if (sharpest <= kTurnOnTheSpot || isAll) return;
  }
}

// Gives the cut's stops anew, if there were any turns to spread. Returns whether there were.
bool SpreadTurns(const krSliceTilter& tilter, const krFollowCut& follow, bool keepsEnds, krCut& cut,
                 std::vector<krToolStop>& stops) {
  std::vector<krTurn> turns;
  for (const krTurn& turn : tilter.MeasureTip(stops).FindTurnsOnTheSpot()) {
    // What is taken from one turn alone comes up beside it.
    if (turns.empty() || turn.from > turns.back().to + kTipReaches[0] * tilter.GetImpellerSize())
      turns.push_back(turn);
    turns.back().to = turn.to;
  }
  if (turns.empty()) return false;
  for (const krTurn& turn : turns) SpreadTurn(tilter, follow, turn, keepsEnds || cut.EndsAtStart(), cut);
  stops = follow(cut);
  return true;
}

}  // namespace

std::vector<krToolStop> FollowEvenly(const krSliceTilter& tilter, krCut& cut, const krFollowCut& follow,
                                     bool keepsEnds) {
  cut.SetHeights();
  std::vector<krToolStop> stops = follow(cut);
  const auto& creator = tilter.GetTilter().GetParams().staticPosCreator;
  if (creator && creator->retractor && creator->retractor->IsForBalls()) return stops;
  if (!SpreadTurns(tilter, follow, keepsEnds, cut, stops)) return stops;
  for (const bool isAtStart : {false, true}) {
    if (!tilter.MeasureTip(stops).LeaveTurnsToGap(isAtStart, cut)) continue;
    stops = follow(cut);
    SpreadTurns(tilter, follow, keepsEnds, cut, stops);
  }
  return stops;
}

}  // namespace RotConfSpace
