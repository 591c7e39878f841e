#include "toolpathstrategies/multiblade/tilting/turnsoftips.h"

#include <algorithm>
#include <iterator>

#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

namespace RotConfSpace {
namespace {

constexpr double kReaches[] = {0.1, 0.3};  // to both sides of a turn, as parts of the wheel's size

// Where the tool stands at each stop, by the point of its axis that a ball would turn about.
class Tips {
 public:
  Tips(const krNewTilterInterface& tilter, const std::vector<krToolStop>& stops)
      : shortWay_(tilter.GetShortWayOfTip()) {
    constexpr double kSlowest = 0.2;  // against the ball
    const double radius = tilter.GetToolRadius();
    for (const krToolStop& stop : stops) {
      const auto& tip = tips_.emplace_back(std::make_shared<krToolPosition>());
      tip->SetSphereCenter(stop.tool.point + stop.tool.axis * radius);
      tip->SetToolDir(stop.tool.axis);
    }
    tips_.SetHeights();
    Place place;
    auto tip = tips_.begin();
    for (const krToolStop& stop : stops) {
      const double ball = stop.position->GetHeight(), height = (*tip++)->GetHeight();
      place = {ball, height, place.planned + std::max(height - place.tip, kSlowest * (ball - place.ball))};
      places_.push_back(place);
    }
  }

  double GetSharpestTurn() { return RotConfSpace::GetSharpestTurn(shortWay_, tips_); }

  // By the heights of the ball.
  std::vector<krTurn> FindTurnsOnTheSpot() {
    std::vector<krTurn> turns = RotConfSpace::FindTurnsOnTheSpot(shortWay_, tips_);
    for (krTurn& turn : turns) turn = {GetHeightOfBall(turn.from), GetHeightOfBall(turn.to)};
    return turns;
  }

  // Of the cut whose stops these are.
  bool LeaveTurnsToGaps(krCut& cut) {
    const double shred = kShredWays * shortWay_;
    return RotConfSpace::LeaveTurnsToGaps(FindTurnsOnTheSpot(), GetHeightOfBall(shred),
                                          GetHeightOfBall(tips_.GetLength() - shred), cut);
  }

  krTipWay GetWay() const {
    krTipWay way;
    for (const Place& place : places_) way.Add(place.ball / places_.back().ball, place.planned);
    return way;
  }

 private:
  double GetHeightOfBall(double heightOfTip) const {
    return std::ranges::lower_bound(places_.begin(), places_.end() - 1, heightOfTip, {}, &Place::tip)->ball;
  }

  // The ways up to there.
  struct Place {
    double ball = 0, tip = 0, planned = 0;
  };
  double shortWay_;
  krCut tips_;
  std::vector<Place> places_;
};

// Gives the stretch other positions, if the tool turns less on them. Returns how far it turns then.
double TurnLess(const krNewTilterInterface& tilter, const krFollowCut& follow, krCut& stretch) {
  constexpr int kMostTries = 4;
  constexpr double kLess = 0.97;  // of a turn, that is worth another path
  const krCut given = stretch;
  stretch.SetHeights();
  if (!(stretch.GetLength() > 0)) return 0;
  Tips before(tilter, follow(stretch));
  double sharpest = before.GetSharpestTurn();
  krTipWay way = before.GetWay();
  for (int i = 0; i < kMostTries && sharpest > kSharpTurn; ++i) {
    const std::shared_ptr<krCut> tilted = tilter.TiltAlongTip(given, way);
    if (!tilted) break;
    tilted->SetHeights();
    Tips tips(tilter, follow(*tilted));
    // As the tool leans otherwise, its tip goes otherwise, and might do so to and fro.
    way = krTipWay::GetMean(tips.GetWay(), way);
    const double turn = tips.GetSharpestTurn();
    if (turn >= kLess * sharpest) continue;
    sharpest = turn;
    stretch = *tilted;
  }
  return sharpest;
}

// Tilts a stretch beside the turn anew, and a longer one if the tool still turns on the spot.
void SpreadTurn(const krNewTilterInterface& tilter, const krFollowCut& follow, const krTurn& turn,
                bool keepsEnds, krCut& cut) {
  for (const double reach : kReaches) {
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

}  // namespace

std::vector<krToolStop> FollowEvenly(const krNewTilterInterface& tilter, krCut& cut,
                                     const krFollowCut& follow, bool keepsEnds) {
  cut.SetHeights();
  std::vector<krToolStop> stops = follow(cut);
  std::vector<krTurn> turns;
  for (const krTurn& turn : Tips(tilter, stops).FindTurnsOnTheSpot()) {
    // What is taken from one turn alone comes up beside it.
    if (turns.empty() || turn.from > turns.back().to + kReaches[0] * tilter.GetImpellerSize())
      turns.push_back(turn);
    turns.back().to = turn.to;
  }
  if (turns.empty()) return stops;
  for (const krTurn& turn : turns) SpreadTurn(tilter, follow, turn, keepsEnds || cut.EndsAtStart(), cut);
  stops = follow(cut);
  if (Tips(tilter, stops).LeaveTurnsToGaps(cut)) stops = follow(cut);
  return stops;
}

}  // namespace RotConfSpace
