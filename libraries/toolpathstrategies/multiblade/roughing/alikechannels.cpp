/*
 * Sorts channels into kinds whose members lie on one another after a turn about the part. A
 * channel is compared with the first one of a kind: cuts are paired in order, places on their
 * walls are paired by t, and the angles between paired places are put together into one turn. The
 * separate checks of ends and of tool directions go through the same pairing. It relies on t
 * rising or falling steadily along a wall.
 */
#include "toolpathstrategies/multiblade/roughing/alikechannels.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "mathdef/krangles.h"

namespace RotConfSpace {
namespace {

// The places of a wall by rising t.
using Wall = std::vector<const krToolPosition*>;

bool IsLower(const krToolPosition* a, const krToolPosition* b) {
  return a->GetT() < b->GetT();
}

Wall CollectWall(const krCut& cut) {
  Wall wall;
  for (const auto& position : cut) wall.push_back(position.get());
  // Cuts may run either way; turned round like this, walls of opposite cuts can be compared, and
  // the binary search finds its order.
  if (!wall.empty() && IsLower(wall.back(), wall.front())) std::ranges::reverse(wall);
  return wall;
}

// What the other wall has at the same t as a place.
struct Opposite {
  template <class Value>
  auto Get(Value (krToolPosition::*get)() const) const {
    return (before.*get)() * (1 - share) + (after.*get)() * share;
  }
  const krToolPosition &before, &after;
  double share;
};

// Pairs places of a wall with the stretch of the other wall at the same t. Places beyond the
// other's ends are passed over. The other wall needs at least two places, which VisitWalls makes
// sure of.
template <class Visit>
void VisitPlaces(const Wall& wall, const Wall& other, const Visit& visit) {
  for (const krToolPosition* place : wall) {
    if (IsLower(place, other.front()) || IsLower(other.back(), place)) continue;
    // The search leaves out the first and the last place, so there is a neighbor on both sides of
    // the result. With the other wall at t = 0, 10 and 20, a place at 15 gives 10 and 20 with a
    // share of 0.5.
    const auto next = std::lower_bound(other.begin() + 1, other.end() - 1, place, IsLower);
    const krToolPosition &before = **(next - 1), &after = **next;
    const double step = after.GetT() - before.GetT();
    visit(*place, Opposite{before, after, step > 0 ? (place->GetT() - before.GetT()) / step : 0});
  }
}

// Calls visit(wall, other wall) for those that belong together, as long as it returns true. False if the
// channels have other cuts.
template <class Visit>
bool VisitWalls(const krDirRoughingArea& channel, const krDirRoughingArea& other, const Visit& visit) {
  const auto visitCuts = [&](const auto& a, const auto& b) {
    const Wall wall = CollectWall(*a), otherWall = CollectWall(*b);
    return wall.size() > 1 && otherWall.size() > 1 && visit(wall, otherWall);
  };
  return std::ranges::equal(channel, other, [&](const auto& a, const auto& b) {
    return a.first == b.first && a.second->GetType() == b.second->GetType() &&
           std::ranges::equal(*a.second, *b.second, visitCuts);
  });
}

bool EndAlike(const Wall& wall, const Wall& other, double tolerance) {
  const auto isNear = [&](const krToolPosition* a, const krToolPosition* b) {
    return std::abs(a->GetT() - b->GetT()) <= tolerance;
  };
  return isNear(wall.front(), other.front()) && isNear(wall.back(), other.back());
}

// By how much the other channel has to turn about the part to lie where this one does.
std::optional<double> FindTurn(const krDirRoughingArea& channel, const krDirRoughingArea& other,
                               double wallTolerance, double openTolerance) {
  struct Turn {
    double angle;
    double lever;  // by which it moves the wall aside
    double tolerance;
  };
  std::vector<Turn> turns;
  const auto add = [&](const krToolPosition& place, const Opposite& opposite, double sign) {
    // The sign makes both directions of comparison measure the same turn, from the other channel
    // to this one.
    const double angle =
        sign * (place.GetAngleAroundPart() - opposite.Get(&krToolPosition::GetAngleAroundPart));
    const double along = opposite.after.GetT() - opposite.before.GetT(), radius = place.GetR();
    const double length = std::hypot(
        along, radius * (opposite.after.GetAngleAroundPart() - opposite.before.GetAngleAroundPart()));
    // Angles are brought near the first one, so that turns of 0.01 and 6.28 don't count as far
    // apart: the second becomes about -0.003. The lever is the radius times the part of the wall
    // that runs along t. For 3 along and 4 around, the length is 5 and the lever 0.6 of the
    // radius; a wall that runs straight around isn't moved aside at all.
    turns.push_back({mathdef::WrapToNearest(turns.empty() ? 0 : turns.front().angle, angle, 2 * mathdef::kPi),
                     length > 0 ? radius * along / length : 0,
                     place.IsOnSurface() ? wallTolerance : openTolerance});
  };
  const bool hasSameCuts = VisitWalls(channel, other, [&](const Wall& wall, const Wall& otherWall) {
    // Has to come first, as places beyond the other wall's ends are passed over below, and a
    // shorter wall would go unnoticed.
    if (!EndAlike(wall, otherWall, openTolerance)) return false;
    VisitPlaces(wall, otherWall, [&](const auto& place, const auto& opposite) { add(place, opposite, 1); });
    // The other way round as well, so that a bulge between two places of this wall is found too.
    VisitPlaces(otherWall, wall, [&](const auto& place, const auto& opposite) { add(place, opposite, -1); });
    return true;
  });
  if (!hasSameCuts || turns.empty()) return {};
  const auto middle = turns.begin() + static_cast<std::ptrdiff_t>(turns.size() / 2);
  // The median isn't drawn aside by single places that are far off, as a mean would be.
  std::ranges::nth_element(turns, middle, {}, &Turn::angle);
  const double turn = middle->angle;
  // Single places at the edges of blades have nothing opposite.
  constexpr double kMostOthers = 0.005;
  const auto others = std::ranges::count_if(
      turns, [&](const Turn& place) { return std::abs(place.angle - turn) * place.lever > place.tolerance; });
  // Of 1000 comparisons 5 may be out of tolerance; with 6 the channels are different.
  if (static_cast<double>(others) > kMostOthers * static_cast<double>(turns.size())) return {};
  return turn;
}

}  // namespace

void FindAlikeChannels(krRoughingAreas& areas, double wallTolerance, double openTolerance) {
  std::vector<const krRoughingArea*> kinds;
  for (const auto& area : areas) {
    std::optional<double> turn;
    const auto kind = std::ranges::find_if(kinds, [&](const krRoughingArea* known) {
      turn = FindTurn(*area->first, *known->first, wallTolerance, openTolerance);
      return turn.has_value();
    });
    // For a new kind this is the number of kinds so far, the index it gets below. It has to be
    // taken before the push, which can make the iterator invalid.
    area->kind = static_cast<int>(kind - kinds.begin());
    // The search stops at the first kind that fits, so the turn is the one for that kind. The
    // first channel of a kind has none.
    area->turn = turn.value_or(0);
    if (!turn) kinds.push_back(area.get());
  }
}

bool EndAlike(const krDirRoughingArea& channel, const krDirRoughingArea& other, double openTolerance) {
  return VisitWalls(channel, other, [&](const Wall& wall, const Wall& otherWall) {
    return EndAlike(wall, otherWall, openTolerance);
  });
}

bool LeanAlike(const krDirRoughingArea& channel, const krDirRoughingArea& other, double turn,
               const krToolPositionCreator& creator) {
  // The turn is made on a clone, so the other channel keeps its place. Positions have to be turned
  // before comparing, since their directions turn with the part.
  const auto turned = other.Clone();
  for (const auto& [place, slice] : *turned) creator.TurnAboutPart(*slice, turn);
  return VisitWalls(channel, *turned, [](const Wall& wall, const Wall& otherWall) {
    bool areAlike = true;
    VisitPlaces(wall, otherWall, [&](const krToolPosition& place, const Opposite& opposite) {
      areAlike = areAlike && LeansAsBetween(place, opposite.before, opposite.after, opposite.share);
    });
    return areAlike;
  });
}

}  // namespace RotConfSpace
