#include "engine/link/krascents.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "engine/link/searchwayout.h"
#include "mathdef/krangles.h"
#include "params/krlinkparams.h"
#include "params/krtpengineex.h"

using cadcam::krTPLink;
using Point = CIntersectionPoint::Point;

namespace {

// What to add to a tool's axis to go off it to all sides.
std::vector<Point> GetSlopes(const Point& axis, double degrees) {
  constexpr int kSides = 16;
  const Point side = cadcam::GetPerpendicular(axis), other = axis.Cross(side);
  const double slope = std::tan(degrees * mathdef::kDegToRad);
  std::vector<Point> slopes;
  for (int i = 0; i < kSides; ++i) {
    const double angle = 2 * mathdef::kPi * i / kSides;
    slopes.push_back((side * std::cos(angle) + other * std::sin(angle)) * slope);
  }
  return slopes;
}

}  // namespace

// In rapid motion.
krAscents::Contour krAscents::BuildWay(const std::vector<CIntersectionPoint>& places) const {
  CContour way;
  for (const CIntersectionPoint& place : places)
    way.AddTail(MakePoint(place, params_.GetRapidFeedrate(), true));
  const Contour link = ConvertToJob(way);
  MakeContourALink(*link, krTPLink::Connection);
  return link;
}

// The distance that the tool keeps on its way, roughly and at most the wanted one; negative if it touches.
double krAscents::GetRoom(const CContour& way, double wanted) {
  if (collisions_.IsCollide(way)) return -1;
  for (double room = wanted; room > 0.05 * wanted; room /= 2) {
    if (!collisions_.IsCollide(way, room)) return room;
  }
  return 0;
}

bool krAscents::IsColliding(const Ascent& ascent) {
  return ascent.parts.front()->points.front().isColliding;
}

// Along the tool's axis. Where that touches, the tool may leave its axis above the material and turn
// outwards. If it has no room for that either, it leans to a side while it goes up; or it moves to a side, as
// a ball on a thin neck has to that came in under a blade.
krAscents::Ascent krAscents::FindFreeAscent(const CIntersectionPoint& place,
                                            const std::function<Contours(const Rise&)>& buildParts) {
  const double height = GetClearanceHeight(place);
  const Ascent straight{buildParts({}), {Lift(place, height)}};
  if (!IsColliding(straight)) return straight;

  // As if the tool stood upright on the cut: a leaning one may have room low down only.
  const double material = GetMaterialHeight({place.position, place.toolAxis});
  const double lowest =
      std::max(toolDiameter_, material + params_.GetLinkParams().GetApproachFeedPlaneIncremental());
  const double wanted = params_.GetLinkParams().GetAirMoveSafetyDistance();
  const Point axis(place.toolAxis);
  std::vector<Rise> rises{{lowest}};
  for (const double degrees : {10, 20}) {
    for (const Point& slope : GetSlopes(axis, degrees)) rises.push_back({lowest, slope * (1 / lowest)});
  }
  for (const double degrees : {10, 25, 45}) {
    for (const Point& slope : GetSlopes(axis, degrees)) rises.push_back({lowest, {}, slope});
  }
  const auto build = [&](Rise rise) {
    rise.isTrial = false;
    Ascent ascent{buildParts(rise), GetWayOut(GoUp(place, rise.limit, rise))};
    const std::vector<CIntersectionPoint>& way = ascent.places;
    size_t& last = ascent.movesInStock = way.size() - 1;
    while (last > 0 && !NeedsFeed(way[last - 1], way[last])) --last;
    return ascent;
  };
  std::optional<Rise> throughStock;
  double roomInStock = -1;
  for (Rise rise : rises) {
    rise.isTrial = true;
    Rise best;
    double mostRoom = -1;
    for (; rise.limit < height && mostRoom < wanted; rise.limit += toolDiameter_) {
      const std::vector<CIntersectionPoint> way = GetWayOut(GoUp(place, rise.limit, rise));
      if (way.empty()) return straight;
      const Contours parts = buildParts(rise);
      if (parts.front()->points.front().isColliding || IsBodyInStock(parts)) break;  // higher ones do, too
      const double room = GetRoom(*BuildWay(way), wanted);
      if (room <= mostRoom) continue;
      if (IsStockInWay(way, GetCutsDone(), true)) {
        if (room > roomInStock && !IsBodyInStock({BuildFeedWay(way, false)})) {
          throughStock = rise;
          roomInStock = room;
        }
        continue;
      }
      best = rise;
      mostRoom = room;
    }
    if (mostRoom >= 0) return build(best);
  }
  return throughStock ? build(*throughStock) : straight;
}

krAscents::Contour krAscents::BuildFeedWay(const std::vector<CIntersectionPoint>& places, bool isDown) const {
  CContour way;
  for (const CIntersectionPoint& place : places)
    way.AddTail(MakePoint(place, isDown ? params_.GetPlungeFeedRate() : params_.GetRetractFeedRate(), false));
  const Contour link = ConvertToJob(way);
  MakeContourALink(*link, isDown ? krTPLink::Approach : krTPLink::Retract);
  return link;
}

// The ascent goes on above it.
krAscents::Contour krAscents::TakeWayInStock(Ascent& ascent, bool isDown) const {
  const auto end = ascent.places.begin() + ascent.movesInStock;
  std::vector<CIntersectionPoint> places(ascent.places.begin(), end + 1);
  if (isDown) std::ranges::reverse(places);
  ascent.places.erase(ascent.places.begin(), end);
  ascent.movesInStock = 0;
  return BuildFeedWay(places, isDown);
}

// If need be by the cut's other end.
std::vector<CIntersectionPoint> krAscents::ThreadOut(const std::vector<CIntersectionPoint>& cut,
                                                     size_t cutsDone) {
  const auto isFree = [&](const std::vector<CIntersectionPoint>& places, bool leavesCut) {
    const Contour way = BuildWay(places);
    way->points.front().markFlag = !leavesCut;  // only there it may come as near as the cut
    return !collisions_.IsCollide(*way);
  };
  const auto isOut = [&](const CIntersectionPoint& place) {
    try {
      const double height = GetClearanceHeight(place);
      return (height > 0 || IsLeadingAway(place)) && isFree({place, Lift(place, height)}, false);
    } catch (const krTpengineEx&) {
      return false;  // it lies along the clearance plane
    }
  };
  const auto isClear = [&](const std::vector<CIntersectionPoint>& places, bool leavesCut) {
    progress_->CheckAbort();
    return isFree(places, leavesCut) && !IsStockInWay(places, cutsDone, false);
  };
  const auto search = [&](const CIntersectionPoint& end) {
    return SearchWayOut(end, toolDiameter_, params_.GetMaxAngleChange() * mathdef::kDegToRad,
                        {isClear, isOut});
  };
  if (GetWayOut(cut.front()).empty() || IsTouching(cut.front())) return {};
  std::vector<CIntersectionPoint> way = search(cut.front());
  if (!way.empty() || cut.front().position == cut.back().position || IsTouching(cut.back())) return way;
  way = search(cut.back());
  if (!way.empty()) way.insert(way.begin(), cut.begin(), cut.end() - 1);
  return way;
}

bool krAscents::IsTouching(const CIntersectionPoint& end) {
  return collisions_.IsCollide(*BuildFeedWay({end, Lift(end, params_.GetCutTolerance())}, false));
}

// Where the tool can't go up from the end of a cut, or down to it, it goes along the cut until it can. If it
// can't anywhere, it feeds along whatever way is free.
krAscents::Ascent krAscents::FindAscentAlong(const CContour& cut, bool isDown,
                                             const std::function<Ascent(const CContour& rest)>& build) {
  const Ascent straight = build(cut);
  if (!IsColliding(straight)) return straight;
  const auto buildBehind = [&](const std::vector<CIntersectionPoint>& passed,
                               const CContour& rest) -> std::optional<Ascent> {
    Ascent ascent = build(rest);
    if (IsColliding(ascent)) return {};
    ascent.parts.insert(isDown ? ascent.parts.end() : ascent.parts.begin(),
                        ReportCollisions(BuildFeedWay(passed, isDown)));
    if (IsBodyInStock(ascent.parts)) return {};
    return ascent;
  };
  const std::vector<CIntersectionPoint>& points = cut.points;
  const size_t count = points.size();
  double way = 0, next = toolDiameter_;
  for (size_t left = 1; left < count; ++left) {
    const size_t i = isDown ? left : count - 1 - left;
    way += Distance(ConvertToJob(points[isDown ? i - 1 : i + 1]).position, ConvertToJob(points[i]).position);
    if (way < next && left + 1 < count) continue;
    next = 2 * way;
    const auto at = points.begin() + static_cast<std::ptrdiff_t>(i);
    CContour rest;
    rest.points.assign(isDown ? at : points.begin(), isDown ? points.end() : at + 1);
    std::vector<CIntersectionPoint> passed(isDown ? points.begin() : at, isDown ? at + 1 : points.end());
    std::ranges::reverse(passed);
    if (const auto ascent = buildBehind(passed, rest)) return *ascent;
  }
  // On its way down it may cut what the cut is to take.
  std::vector<CIntersectionPoint> threaded = isDown
                                                 ? ThreadOut(points, GetCutsDone() + 1)
                                                 : ThreadOut({points.rbegin(), points.rend()}, GetCutsDone());
  if (threaded.empty()) return straight;
  CContour out;
  out.AddTail(threaded.back());
  if (isDown) std::ranges::reverse(threaded);
  return buildBehind(threaded, out).value_or(straight);
}

krAscents::Ascent krAscents::BuildRetract(const CContour& from) {
  return FindAscentAlong(from, false, [&](const CContour& cut) {
    Ascent ascent = FindFreeAscent(cut.points.back(),
                                   [&](const Rise& rise) { return Contours{BuildRetractPart(cut, rise)}; });
    if (ascent.movesInStock > 0) ascent.parts.push_back(TakeWayInStock(ascent, false));
    return ascent;
  });
}

krAscents::Ascent krAscents::BuildApproach(const CContour& to, const CIntersectionPoint& start,
                                           const krLeadController& lead) {
  const Point toCopy = start.position - to.points.front().position;
  return FindAscentAlong(to, true, [&](const CContour& cut) {
    CIntersectionPoint place = cut.points.front();
    place.position += toCopy;
    Ascent ascent =
        FindFreeAscent(place, [&](const Rise& rise) { return BuildApproachPart(cut, lead, rise); });
    if (ascent.movesInStock > 0) ascent.parts.insert(ascent.parts.begin(), TakeWayInStock(ascent, true));
    return ascent;
  });
}

// From one ascent to the other. Where a large holder touches the part at clearance height, the tool goes
// farther out.
krAscents::Contour krAscents::BuildWayAcross(const Ascent& up, const Ascent& down) {
  Contour lowest;
  for (double farther = 0; farther < 32 * toolDiameter_; farther = 2 * farther + toolDiameter_) {
    std::vector<CIntersectionPoint> places = up.places;
    const CIntersectionPoint from = Lift(up.places.back(), farther), to = Lift(down.places.back(), farther);
    if (farther > 0) places.push_back(from);
    const std::vector<CIntersectionPoint> around = GetWay(from, to);
    places.insert(places.end(), around.begin(), around.end());
    if (farther > 0) places.push_back(to);
    places.insert(places.end(), down.places.rbegin(), down.places.rend());
    const Contour way = BuildWay(places);
    if (!collisions_.IsCollide(*way)) return way;
    if (!lowest.IsSet()) lowest = way;
  }
  return ReportCollisions(lowest);
}
