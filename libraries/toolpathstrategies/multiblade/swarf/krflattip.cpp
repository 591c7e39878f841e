#include "toolpathstrategies/multiblade/swarf/krflattip.h"

#include <algorithm>

#include "misc/threads/krparallelfor.h"

using Point = krSwarfFlank::Point;

krFlatTip::krFlatTip(const meshtools::krMeshes& surfaces, const krSwarfTool& tool,
                     const krSwarfParams& params, double height)
    : tolerance_(params.GetCutTolerance()), surfaces_(nullptr, surfaces) {
  const auto add = [&](double depth, std::vector<cc::krCollPrimitive>& pieces) {
    const double offset = params.GetStockRemain() - depth, radius = tool.radius + offset;
    const double corner = std::max(tool.centerHeight + offset, tolerance_ / 4);
    pieces.emplace_back(cc::krCollPiece{.shape = cc::krCollTorus{radius - corner, corner}, .z = -offset});
    return cc::krCollPiece{.shape = cc::krCollCylinder{radius, height}, .z = corner - offset};
  };
  add(tolerance_ / 2, tip_);
  const cc::krCollPiece flank = add(tolerance_, whole_);
  whole_.emplace_back(flank);
  if (tool.shankRadius <= tool.radius || tool.fluteLength >= height) return;
  // A thicker shank may be what holds the tool, and touches the blade already.
  const double shank = tool.shankRadius + params.GetStockRemain() - tolerance_;
  for (auto* pieces : {&tip_, &whole_})
    pieces->emplace_back(cc::krCollPiece{.shape = cc::krCollCylinder{shank, height}, .z = tool.fluteLength});
}

namespace {

// A place on the way, and how high the tip stands there.
struct Place {
  krSwarfPathPoint from;
  Point onHub;
  double room = 0, height = 0;  // of the tip above the hub, at first and now
  int halvings = 0;             // of the way that leads there
  // Where that way was free.
  double freeFrom = NAN, freeTo = NAN;

  krSwarfPathPoint GetLow() const {
    krSwarfPathPoint low = from;
    low.tool.point -= low.tool.axis * (room - height);
    low.reach += room - height;
    return low;
  }
};

// Where a fillet ends below the flank, a hair more or less beside the blade lets the tip down far or not at
// all. So it rises and sinks gently.
void LevelTip(std::vector<Place>& places) {
  constexpr double kSteepest = 1;
  const auto follow = [](const Place& leader, Place& place) {
    const double least = leader.height - kSteepest * cadcam::Distance(leader.onHub, place.onHub);
    if (least > place.height) place.height = std::max(place.height, std::min(least, place.room));
  };
  for (size_t i = 1; i < places.size(); ++i)
    if (!places[i].from.isAfterGap) follow(places[i - 1], places[i]);
  for (size_t i = places.size(); i-- > 1;)
    if (!places[i].from.isAfterGap) follow(places[i], places[i - 1]);
}

}  // namespace

// Along its axis the tip gets down farther, while the flank stays against the blade.
std::vector<krSwarfPathPoint> krFlatTip::SlideDown(const krSwarfFlank& flank, const krBullNoseDropper& floor,
                                                   const std::vector<krSwarfPathPoint>& path) const {
  const auto lower = [&](Place& place) {
    place.onHub = place.from.tool.point;
    cc::krStaticPos onHub = place.from.tool;
    if (!floor.Drop(onHub)) return;
    place.onHub = onHub.point;
    place.room = place.height = (place.from.tool.point - onHub.point).Dot(onHub.axis);
    if (place.room >= tolerance_)
      place.height *= 1 - cc::GetCollisionFreeFraction(surfaces_, tip_, {place.from.tool, onHub});
  };
  const auto isFree = [&](const krSwarfPathPoint& from, const krSwarfPathPoint& to) {
    return !cc::CheckMove(surfaces_, whole_, {from.tool, to.tool}) && flank.StaysAboveHub(from, to, floor);
  };
  std::vector<Place> places(path.size());
  for (size_t i = 0; i < path.size(); ++i) places[i].from = path[i];
  misc::krParallelForEach({}, places, lower);

  // Where the tool would cut between two low places, others come between them. Where these don't help, it
  // stays higher, at last as high as before.
  constexpr int kMostHalvings = 4;
  for (bool isDone = false; !isDone;) {
    LevelTip(places);
    std::vector<char> areBlocked(places.size());
    misc::krParallelFor({}, 1, static_cast<int32_t>(places.size()), [&](int32_t i) {
      const Place& from = places[i - 1];
      Place& to = places[i];
      const bool isLower = from.height < from.room || to.height < to.room;
      if (!isLower || to.from.isAfterGap || (to.freeFrom == from.height && to.freeTo == to.height)) return;
      areBlocked[i] = !isFree(from.GetLow(), to.GetLow());
      if (!areBlocked[i]) to.freeFrom = from.height, to.freeTo = to.height;
    });
    isDone = std::ranges::count(areBlocked, 1) == 0;
    const auto rise = [&](Place& place) {
      const double rest = (place.room - place.height) / 2;
      place.height = rest > tolerance_ ? place.height + rest : std::max(place.room, place.height);
    };
    std::vector<Place> finer;
    std::vector<size_t> added;
    for (size_t i = 0; i < places.size(); ++i) {
      Place& place = places[i];
      if (areBlocked[i] && place.halvings < kMostHalvings) {
        added.push_back(finer.size());
        ++place.halvings;
        finer.emplace_back().from = GetBetween(places[i - 1].from, place.from, 0.5);
        finer.back().halvings = place.halvings;
      } else if (areBlocked[i]) {
        rise(finer.back());
        rise(place);
      }
      finer.push_back(place);
    }
    misc::krParallelForEach({}, added, [&](size_t i) { lower(finer[i]); });
    places = std::move(finer);
  }

  std::vector<krSwarfPathPoint> result;
  for (size_t i = 0; i < places.size(); ++i) {
    const bool isAfterGap = i == 0 || places[i].from.isAfterGap;
    // A place that stands alone is left out.
    if (isAfterGap && i + 1 < places.size() && places[i + 1].from.isAfterGap) continue;
    krSwarfPathPoint low = places[i].GetLow();
    if (isAfterGap) low.isAfterGap = result.empty() || !isFree(result.back(), low);
    result.push_back(low);
  }
  // What led over a step that the tool no longer takes.
  const auto isSame = [&](const krSwarfPathPoint& a, const krSwarfPathPoint& b) {
    return !b.isAfterGap && cadcam::Distance(a.tool.point, b.tool.point) < tolerance_ / 10 &&
           a.tool.axis.Dot(b.tool.axis) > 1 - 1e-9;
  };
  result.erase(std::unique(result.begin(), result.end(), isSame), result.end());
  return result;
}
