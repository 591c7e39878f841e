/*
 * Follows the tip of the tool while its ball goes along a cut, and translates heights along the
 * way of the tip into heights along that of the ball. FollowTip places the tool at the positions
 * of a denser copy of the cut. The constructor makes a cut of its own from the tips, and pairs
 * their heights with those of the ball in places_. Turns are then searched for along the tips, but
 * handed out in heights of the ball.
 */
#include "toolpathstrategies/multiblade/tilting/followtip.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"

namespace RotConfSpace {
namespace {

// While the tool turns from one position to the next, its tip may stop and leap.
void AddPositionsInTurns(double step, krCut& cut) {
  constexpr double kTurn = 2 * mathdef::kDegToRad;
  std::vector<double> heights;
  for (auto next = std::next(cut.begin()); next != cut.end(); ++next) {
    const krToolPosition &from = **std::prev(next), &to = **next;
    const double way = to.GetHeight() - from.GetHeight();
    const double turn = mathdef::GetAngle3d(from.GetToolDir(), to.GetToolDir());
    // It takes both a long way and a wide turn: 10 steps with a turn of 7 degrees give min(10,
    // 3.5), so 4 parts and 3 new positions. Without a turn none are added.
    const int count = static_cast<int>(std::ceil(std::min(way / step, turn / kTurn)));
    for (int i = 1; i < count; ++i) heights.push_back(from.GetHeight() + way * i / count);
  }
  // Added only now, so that the cut doesn't change while the loop above walks through it.
  for (const double height : heights) cut.AddInterpolatedPointByHeight(height);
}

}  // namespace

krFollowedTip::krFollowedTip(const krNewTilter& tilter, const std::vector<krToolStop>& stops)
    : shortWay_(tilter.GetShortWayOfTip()) {
  constexpr double kSlowest = 0.2;  // against the ball
  const krNewTilterParams& params = tilter.GetParams();
  const double radius = params.tipDescent + params.staticPosCreator->toolCenterToTipDist;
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
    // The planned way grows with the tip, but by no less than a fifth of what the ball advances:
    // if the ball goes on by 10 while the tip rests, it grows by 2.
    place = {ball, height, place.planned + std::max(height - place.tip, kSlowest * (ball - place.ball))};
    places_.push_back(place);
  }
}

double krFollowedTip::GetSharpestTurn(bool isClosed) {
  return RotConfSpace::GetSharpestTurn(shortWay_, tips_, isClosed);
}

std::vector<krTurn> krFollowedTip::FindTurnsOnTheSpot() {
  std::vector<krTurn> turns = RotConfSpace::FindTurnsOnTheSpot(shortWay_, tips_);
  for (krTurn& turn : turns) turn = {GetHeightOfBall(turn.from), GetHeightOfBall(turn.to)};
  return turns;
}

bool krFollowedTip::LeaveTurnsToGap(bool isAtStart, krCut& cut) {
  const double shred = kShredWays * shortWay_;
  return RotConfSpace::LeaveTurnsToGap(FindTurnsOnTheSpot(), isAtStart,
                                       GetHeightOfBall(isAtStart ? shred : tips_.GetLength() - shred), cut);
}

krTipWay krFollowedTip::GetWay() const {
  krTipWay way;
  for (const Place& place : places_) way.Add(place.ball / places_.back().ball, place.planned);
  return way;
}

double krFollowedTip::GetHeightOfBall(double heightOfTip) const {
  // Takes the first place where the tip has come that far, without interpolating. The search
  // leaves out the last place, which is so the answer for all greater heights: with tips at 0, 2,
  // 2 and 5, a height of 2 gives the second place, and 3 or 9 the last.
  return std::ranges::lower_bound(places_.begin(), places_.end() - 1, heightOfTip, {}, &Place::tip)->ball;
}

krFollowedTip FollowTip(const krNewTilter& tilter, const krCut& cut) {
  const krNewTilterParams& params = tilter.GetParams();
  const krStaticPosCreator& creator = *params.staticPosCreator;
  const std::shared_ptr<krCut> balls = cut.Clone();
  balls->SetHeights();
  if (!(balls->GetLength() > 0)) return {tilter, {}};
  const auto contacts = creator.bladeApproach->FindContacts(*balls, creator, *params.contactFinder);
  // Comes after FindContacts, which so works on the positions of the cut alone.
  AddPositionsInTurns(tilter.GetShortWayOfTip() / 5, *balls);
  return {tilter, FollowTool(*balls, nullptr, [&](const krToolPosition& position) {
            cc::krStaticPos tool = CreateToolTipFrame(creator, position);
            if (creator.retractor) creator.retractor->LiftOff(tool);
            creator.bladeApproach->MoveToBlade(position, contacts, tool);
            return tool;
          })};
}

}  // namespace RotConfSpace
