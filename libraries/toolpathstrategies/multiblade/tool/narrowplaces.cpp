/*
 * Finds the walls of channels where the ball no longer fits between the blades. FindNarrowPlaces
 * takes the free areas of a layer and, from each end that leads to no other area, lets Channels
 * step on into the narrowing. At each step the ball's centre is moved to the middle of the
 * channel, and the nearest point of either wall is recorded as a contact. A layer without rays
 * gives no places.
 */
#include "toolpathstrategies/multiblade/tool/narrowplaces.h"

#include <algorithm>
#include <cmath>

#include "engine/slicer/findareas.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;

class Channels {
 public:
  Channels(const krImpellerLayer& layer, double ballRadius)
      : layer_(layer), blades_(*layer.contactAndNormalFinder), ballRadius_(ballRadius) {}

  // From where a channel gets too narrow to where it is wide again or closed, with steps that run towards
  // higher t or lower ones. The turn is that of the channel on each step.
  void Follow(double t, double angle, double step, double turn) {
    constexpr int kMostSteps = 1000;
    constexpr double kClosed = 0.1;  // of the ball's radius
    krToolPosition position;
    const size_t first = places_.size();
    for (int i = 0; i < kMostSteps; ++i) {
      // The first position is already one step past the given end. The turn of the last step
      // serves as the guess for the next, and is then corrected by what GoToMiddle finds.
      position.SetT(t += step);
      position.SetAngleAroundPart(angle + turn);
      layer_.positionCreator->UpdateSphereCenter(position);
      const double room = GoToMiddle(position);
      if (room >= ballRadius_ || room < kClosed * ballRadius_) return;
      turn = position.GetAngleAroundPart() - angle;
      angle += turn;
      AddWalls(position, std::abs(step));
      // Decided once, on the first pair of walls: if neither is near a planned contact on the same
      // side, the pair is dropped and the channel isn't followed.
      if (i == 0 && std::none_of(places_.begin() + static_cast<std::ptrdiff_t>(first), places_.end(),
                                 [&](const krBarrelContact& place) { return IsPlanned(place); }))
        return places_.resize(first);
    }
  }

  std::vector<krBarrelContact> GetPlaces() && { return std::move(places_); }

 private:
  double GetRoom(const krToolPosition& position) const {
    const Point& center = position.GetSphereCenter();
    // Without a blade point the room is 0, which Follow takes as closed.
    return Distance(center, blades_.FindNearestBladePoint(center).value_or(center));
  }

  // Turns it about the part to where it stands off both blades alike. Returns how far that is.
  double GoToMiddle(krToolPosition& position) const {
    constexpr double kFirst = 0.25, kLast = 0.01;  // steps, in radii of the ball
    // Climbs towards more room, first in steps of 0.25 radii and then with halved ones down to
    // about 0.016. It stops early once the ball fits, so the position needn't be the exact middle
    // then.
    double room = GetRoom(position);
    for (double step = kFirst; step > kLast; step /= 2) {
      for (const double way : {step, -step}) {
        while (room < ballRadius_) {
          krToolPosition next = position;
          next.SetAngleAroundPart(position.GetAngleAroundPart() + way * ballRadius_ / position.GetR());
          layer_.positionCreator->UpdateSphereCenter(next);
          const double there = GetRoom(next);
          if (there <= room) break;
          position = next;
          room = there;
        }
      }
    }
    return room;
  }

  // Needs a position with room above 0, so that a blade point is known to exist and the normal has
  // a length.
  void AddWalls(const krToolPosition& position, double length) {
    const Point& center = position.GetSphereCenter();
    Point near = center;
    for (int i = 0; i < 2; ++i) {
      const Point wall = *blades_.FindNearestBladePoint(near), normal = (center - wall).Normalized();
      places_.push_back({wall, length, normal, position.GetHubDir()});
      // Moves half the distance past the centre, so that the other wall is nearer. With walls at 0
      // and 4 and the centre at 2, the second search starts at 3.
      near = center + (center - wall) / 2;
    }
  }

  // The ball also fits into the thick foot of a blade, where the same flanks are touched from behind.
  bool IsPlanned(const krBarrelContact& place) const {
    return std::ranges::any_of(layer_.plan.contacts, [&](const krBarrelContact& planned) {
      return Distance(planned.point, place.point) < ballRadius_ && planned.normal.Dot(place.normal) > 0;
    });
  }

  const krImpellerLayer& layer_;
  const krContactAndNormalFinder& blades_;
  double ballRadius_;
  std::vector<krBarrelContact> places_;
};

}  // namespace

std::vector<krBarrelContact> FindNarrowPlaces(const krImpellerLayer& layer, double ballRadius) {
  if (!layer.GetData().rays) return {};
  std::list<krArea> areas;
  std::vector<krAreaPassage> passages;
  FindAreas(*layer.GetData().rays, areas, passages);
  Channels channels(layer, ballRadius);
  for (const krArea& area : areas) {
    const std::vector<krFreeInterval> free = GetFreeIntervals(area);
    // The step's direction and the turn come from an end and the interval next to it, so one
    // interval alone isn't enough.
    if (free.size() < 2) continue;
    const auto follow = [&](const krFreeInterval& end, const krFreeInterval& before) {
      const double step = std::copysign(ballRadius / 2, end.GetV() - before.GetV());
      // Takes the short way round the part: from 6.2 to 0.1 the plain difference is -6.1, but the
      // turn is about 0.18. It is then scaled from the distance between the intervals to one step.
      const double turn = std::remainder(end.GetU(0.5) - before.GetU(0.5), 2 * mathdef::kPi);
      channels.Follow(end.GetV(), end.GetU(0.5), step, turn * step / (end.GetV() - before.GetV()));
    };
    const auto isOpen = [&](size_t krAreaPassage::* side) {
      return std::ranges::any_of(passages, [&](const auto& passage) { return passage.*side == area.id; });
    };
    // An end that a passage joins to another area isn't where the channel narrows, so it isn't
    // followed.
    if (!isOpen(&krAreaPassage::upper)) follow(free[0], free[1]);
    if (!isOpen(&krAreaPassage::lower)) follow(free.back(), free[free.size() - 2]);
  }
  return std::move(channels).GetPlaces();
}

}  // namespace RotConfSpace
