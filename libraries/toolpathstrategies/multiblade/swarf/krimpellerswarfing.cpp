#include "toolpathstrategies/multiblade/swarf/krimpellerswarfing.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/swarf/layflank.h"
#include "toolpathstrategies/multiblade/swarf/pairrails.h"

namespace {

krRailPair GetBetween(const krRailPair& from, const krRailPair& to) {
  return {(from.lower + to.lower) / 2,       (from.upper + to.upper) / 2,
          (from.way + to.way) / 2,           from.keepsDirection || to.keepsDirection,
          (from.lowerOut + to.lowerOut) / 2, (from.upperOut + to.upperOut) / 2};
}

// Whether the tip doesn't run back on its way.
bool IsBetween(const krSwarfPathPoint& from, const krSwarfPathPoint& place, const krSwarfPathPoint& to) {
  return (place.tool.point - from.tool.point).Dot(to.tool.point - place.tool.point) >= 0;
}

// For each unit of the way.
double FindFastestTurn(const std::vector<krRailPair>& rails, double radius,
                       measures::krUnitsFactory::Units units) {
  // Over the whole way. Round a blade there is that much to turn, however small it is.
  constexpr double kFastest = 1000 * mathdef::kDegToRad, kNeeded = 500 * mathdef::kDegToRad;
  constexpr double kFastestPerMm = 4 * mathdef::kDegToRad;
  const double millimetre = measures::krUnitsFactory::GetScaleFactor(measures::krUnitsFactory::Metric, units);
  double length = 0;
  for (size_t i = 1; i < rails.size(); ++i) length += cadcam::Distance(rails[i - 1].lower, rails[i].lower);
  length = std::max(length, radius);
  return std::clamp(kFastestPerMm / millimetre, kNeeded / length, kFastest / length);
}

}  // namespace

krImpellerSwarfing::krImpellerSwarfing(const krSwarfTool& tool, const krSwarfParams& params,
                                       const meshtools::krMeshes& driveSurfaces,
                                       const std::vector<Point>& lowerRail,
                                       const std::vector<Point>& upperRail, const krBullNoseDropper& lowest,
                                       krSwarfLean lean, const krBlockedTest& isBlocked,
                                       const meshtools::krMeshes& whole)
    : tool_(tool),
      params_(params),
      flank_(tool, params, driveSurfaces, whole),
      pairs_(PairRails(flank_, lowerRail, upperRail, lowest, lean)),
      rails_(FitRails(flank_, pairs_, lean, isBlocked)),
      fastestTurn_(FindFastestTurn(rails_, tool.radius, params.GetUnits())) {
  if (tool.taperAngle > 0 || tool.centerHeight >= tool.radius || params.GetCutTolerance() >= tool.radius)
    return;
  double height = 0;
  for (const krRailPair& rails : rails_)
    height = std::max(height, cadcam::Distance(rails.lower, rails.upper));
  flatTip_.emplace(whole.empty() ? driveSurfaces : whole, tool, params, height + 2 * tool.radius);
}

krSwarfRest krImpellerSwarfing::MakeEvenRest() const {
  std::vector<krRailPair> pairs = pairs_;
  for (krRailPair& pair : pairs) {
    pair.lowerOut = flank_.FindNearest(pair.lower).wayOut;
    pair.upperOut = flank_.FindNearest(pair.upper).wayOut;
  }
  return krSwarfRest(flank_, pairs);
}

// The flank is laid against the blade. Where it still cuts too deep, both ends are pushed out, each by its
// share.
std::optional<krImpellerSwarfing::Place> krImpellerSwarfing::PlaceTool(
    const krRailPair& rails, const krBullNoseDropper& dropper) const {
  constexpr int kMostRounds = 30, kFits = 2;
  const double height = cadcam::Distance(rails.lower, rails.upper);
  Place place{rails, rails.lower, rails.upper, {}};
  place.position.way = rails.way;
  double lift = 0;
  for (int i = 0; i < kMostRounds; ++i) {
    const Point way = place.upper - place.lower;
    const double length = way.Length();
    if (!(way.Dot(rails.upper - rails.lower) > 0.5 * length * height)) return {};
    cc::krStaticPos& tool = place.position.tool;
    tool.axis = way / length;
    tool.point = place.lower - tool.axis * tool_.centerHeight;
    if (!flank_.Drop(dropper, rails, tool, lift)) return {};
    place.position.reach = (place.upper - tool.point).Dot(tool.axis);
    if (i < kFits) {
      // Beside low blades, too, the tool leans as they do.
      const double middle = ((rails.lower + rails.upper) / 2 - tool.point).Dot(tool.axis);
      krRailPair ends = rails;
      ends.lower = tool.point + tool.axis * std::min(tool_.centerHeight, middle);
      ends.upper = tool.point + tool.axis * place.position.reach;
      const krSwarfShift shift = LayFlank(flank_, tool, ends);
      place.lower = ends.lower + rails.GetWayOut(0, tool.axis) * shift.lower;
      place.upper = ends.upper + rails.GetWayOut(1, tool.axis) * shift.upper;
      if (rails.keepsDirection) {
        const Point center = (place.lower + place.upper) / 2;
        const Point half = tool.axis * ((place.upper - place.lower).Dot(tool.axis) / 2);
        place.lower = center - half;
        place.upper = center + half;
      }
      lift = 0;
      continue;
    }
    const krSwarfFlank::Gouge gouge = flank_.FindDeepestGouge(place.position);
    if (gouge.depth <= params_.GetCutTolerance() / 2) return place;
    const double share = rails.keepsDirection
                             ? 0.5
                             : std::clamp((gouge.place - place.lower).Dot(tool.axis) / length, 0.0, 1.0);
    const Point push = gouge.way * gouge.depth / (share * share + (1 - share) * (1 - share));
    place.lower += push * (1 - share);
    place.upper += push * share;
  }
  return {};
}

// Flat tips may hardly move while the tool turns.
krSwarfFlank::Point krImpellerSwarfing::GetCenter(const cc::krStaticPos& tool) const {
  return tool.point + tool.axis * std::max(tool_.centerHeight, tool_.radius / 3);
}

// Where the blade's side turns sharply, or a fillet leaves nothing of it, the tool would turn on the spot.
// Neighbours share such turns: who stands beside more of the blade gives way less, and rather along the blade
// than away from it.
void krImpellerSwarfing::LevelTurns(const krBullNoseDropper& dropper, std::vector<Place>& places) const {
  struct Turn {
    Place* place;
    Point center, axis, wayOut;
    double weight;
  };
  std::vector<Turn> turns;
  // Round the blade the last place is the first one.
  const auto isSame = [&](const Point& a, const Point& b) {
    return cadcam::Distance(a, b) < params_.GetCutTolerance();
  };
  const bool isClosed = places.size() > 2 && isSame(places.front().rails.lower, places.back().rails.lower) &&
                        isSame(places.front().rails.upper, places.back().rails.upper);
  const double wayRound = places.empty() ? 0 : places.back().position.way;
  if (isClosed) places.pop_back();
  for (Place& place : places) {
    const cc::krStaticPos& tool = place.position.tool;
    const Point center = GetCenter(tool);
    const double height = std::max(cadcam::Distance(place.rails.lower, place.rails.upper), tool_.radius / 50);
    turns.push_back({&place, center, tool.axis,
                     flank_.FindWayOut((place.lower + place.upper) / 2).Normalized(), height * height});
  }
  const auto isLevel = [&](Turn& from, Turn& to) {
    const double most = fastestTurn_ * cadcam::Distance(from.center, to.center);
    const double angle = std::acos(std::clamp(from.axis.Dot(to.axis), -1.0, 1.0));
    if (angle <= 1.01 * most) return true;
    const Point way = (to.axis - from.axis).Normalized();
    const auto giveWay = [&](const Turn& turn) {
      return (way - turn.wayOut * (0.7 * turn.wayOut.Dot(way))) / turn.weight;
    };
    const Point first = giveWay(from), second = giveWay(to);
    const double share = (angle - most) / (first + second).Dot(way);
    from.axis = (from.axis + first * share).Normalized();
    to.axis = (to.axis - second * share).Normalized();
    return false;
  };
  constexpr int kMostRounds = 3000;  // past places that hardly give way, turns spread slowly
  bool areLevel = false;
  for (int round = 0; round < kMostRounds && !areLevel; ++round) {
    areLevel = !isClosed || isLevel(turns.back(), turns.front());
    for (size_t i = 1; i < turns.size(); ++i) areLevel &= isLevel(turns[i - 1], turns[i]);
    for (size_t i = turns.size(); i-- > 1;) areLevel &= isLevel(turns[i - 1], turns[i]);
  }
  misc::krParallelFor({}, 0, static_cast<int32_t>(turns.size()), [&](int32_t i) {
    Place& place = *turns[i].place;
    const Point& axis = turns[i].axis;
    if (axis == place.position.tool.axis) return;
    krRailPair rails = place.rails;
    rails.upper = rails.lower + axis * cadcam::Distance(rails.lower, rails.upper);
    rails.keepsDirection = true;
    if (const auto levelled = PlaceTool(rails, dropper)) place = *levelled;
  });
  if (!isClosed) return;
  places.push_back(places.front());
  places.back().rails.way = places.back().position.way = wayRound;
}

// By the rails, or where the tip would run back from there, by how the tool stands at both places.
std::optional<krImpellerSwarfing::Place> krImpellerSwarfing::PlaceBetween(
    const Place& from, const Place& to, const krBullNoseDropper& dropper) const {
  krRailPair rails = GetBetween(from.rails, to.rails);
  const auto place = PlaceTool(rails, dropper);
  if (place && IsBetween(from.position, place->position, to.position)) return place;
  rails.lower = (from.lower + to.lower) / 2;
  rails.upper = (from.upper + to.upper) / 2;
  rails.keepsDirection = true;
  const auto other = PlaceTool(rails, dropper);
  return other ? other : place;
}

// Where the tool leans along the blade, a hair more moves its tip a lot. Places from which the tip would run
// back are found again between their neighbours, or left out.
void krImpellerSwarfing::KeepTipsInOrder(const krBullNoseDropper& dropper, std::vector<Place>& places) const {
  constexpr int kMostRounds = 10;
  std::vector<size_t> turns;
  const auto findTurns = [&] {
    turns.clear();
    for (size_t i = 1; i + 1 < places.size(); ++i) {
      if (!IsBetween(places[i - 1].position, places[i].position, places[i + 1].position)) turns.push_back(i);
    }
    return !turns.empty();
  };
  for (int round = 0; round < kMostRounds && findTurns(); ++round) {
    std::vector<std::optional<Place>> found(turns.size());
    misc::krParallelFor({}, 0, static_cast<int32_t>(turns.size()), [&](int32_t i) {
      found[i] = PlaceBetween(places[turns[i] - 1], places[turns[i] + 1], dropper);
    });
    for (size_t i = 0; i < turns.size(); ++i)
      if (found[i]) places[turns[i]] = *found[i];
  }
  while (findTurns())
    for (size_t i = turns.size(); i-- > 0;) places.erase(places.begin() + turns[i]);
}

bool krImpellerSwarfing::CanGo(const krSwarfPathPoint& from, const krSwarfPathPoint& to,
                               const krBullNoseDropper& dropper) const {
  return flank_.IsWayFree(from, to) && flank_.StaysAboveHub(from, to, dropper);
}

// Where a fillet suddenly holds the tool higher, most places between two others lie on one side of that step.
// So that the tool doesn't turn there and then go straight, it turns by its share of the way.
void krImpellerSwarfing::ShareTurn(const Place& from, const Place& to, const krBullNoseDropper& dropper,
                                   Place& between) const {
  constexpr int kMostRounds = 3;
  constexpr double kSlack = 1.5;
  for (int i = 0; i < kMostRounds; ++i) {
    const cc::krStaticPos& tool = between.position.tool;
    const auto measureWay = [&](const Place& end) {
      return cadcam::Distance(GetCenter(end.position.tool), GetCenter(tool));
    };
    const auto turnsSlowly = [&](const Place& end) {
      const double angle = std::acos(std::clamp(end.position.tool.axis.Dot(tool.axis), -1.0, 1.0));
      return angle <= kSlack * fastestTurn_ * measureWay(end);
    };
    const double way = measureWay(from) + measureWay(to);
    if (way == 0 || (turnsSlowly(from) && turnsSlowly(to))) return;
    const double share = measureWay(from) / way;
    krRailPair rails = between.rails;
    rails.upper = rails.lower + mathdef::TurnTowards(from.position.tool.axis, to.position.tool.axis, share) *
                                    cadcam::Distance(rails.lower, rails.upper);
    rails.keepsDirection = true;
    const auto even = PlaceTool(rails, dropper);
    if (!even || !IsBetween(from.position, even->position, to.position)) return;
    between = *even;
  }
}

// Where the way from one place to the next cuts too deep, others come between them.
void krImpellerSwarfing::AddPlaces(const Place& from, const Place& to, const krBullNoseDropper& dropper,
                                   bool sharesTurns, int depth, Section& section) const {
  constexpr int kMostHalvings = 8;
  bool isFree = CanGo(from.position, to.position, dropper);
  if (!isFree && depth < kMostHalvings) {
    auto between = PlaceBetween(from, to, dropper);
    if (between && IsBetween(from.position, between->position, to.position)) {
      if (sharesTurns) ShareTurn(from, to, dropper, *between);
      AddPlaces(from, *between, dropper, sharesTurns, depth + 1, section);
      AddPlaces(*between, to, dropper, sharesTurns, depth + 1, section);
      return;
    }
  }
  if (!isFree) {
    // Where a fillet suddenly holds the tool higher, it rises first or sinks last.
    const double rise = (to.position.tool.point - from.position.tool.point).Dot(to.position.tool.axis);
    krSwarfPathPoint above = rise > 0 ? from.position : to.position;
    above.tool.point += above.tool.axis * std::abs(rise);
    above.reach -= std::abs(rise);
    isFree = CanGo(from.position, above, dropper) && CanGo(above, to.position, dropper);
    if (isFree) section.push_back(above);
  }
  if (!isFree) {
    // On either side of an edge the flank fits, and between there is no place where it does.
    const size_t before = section.size();
    isFree = AddWay(from.position, to.position, MakeRails(from.position), dropper, kMostHalvings, section);
    if (!isFree) section.resize(before);
  }
  section.push_back(to.position);
  section.back().isAfterGap = !isFree;
}

krRailPair krImpellerSwarfing::MakeRails(const krSwarfPathPoint& position) const {
  const Point center = position.tool.point + position.tool.axis * tool_.centerHeight;
  return {center, center + position.tool.axis * std::max(position.reach, tool_.radius)};
}

// Off the blade, while it keeps its direction. False where that doesn't help.
bool krImpellerSwarfing::GiveWay(const krRailPair& beside, const krBullNoseDropper& dropper,
                                 krSwarfPathPoint& position) const {
  constexpr int kMostRounds = 10;
  double lift = 0;
  for (int i = 0; i < kMostRounds && flank_.Drop(dropper, beside, position.tool, lift); ++i) {
    const krSwarfFlank::Gouge gouge = flank_.FindDeepestGouge(position);
    if (gouge.depth <= params_.GetCutTolerance() / 2) return true;
    position.tool.point += gouge.way * gouge.depth;
  }
  return false;
}

// The places between, at which the tool gives way. False if it doesn't get there without cutting too deep.
bool krImpellerSwarfing::AddWay(const krSwarfPathPoint& from, const krSwarfPathPoint& to,
                                const krRailPair& beside, const krBullNoseDropper& dropper, int halvings,
                                Section& section) const {
  if (CanGo(from, to, dropper)) return true;
  krSwarfPathPoint middle = GetBetween(from, to, 0.5);
  if (halvings == 0 || !GiveWay(beside, dropper, middle) ||
      !AddWay(from, middle, beside, dropper, halvings - 1, section))
    return false;
  section.push_back(middle);
  return AddWay(middle, to, beside, dropper, halvings - 1, section);
}

// Beside the end of a twisted blade the tool gives way a little. The extension ends where that doesn't help.
krImpellerSwarfing::Section krImpellerSwarfing::Extend(const krSwarfPathPoint& end, const Point& way,
                                                       double length,
                                                       const krBullNoseDropper& dropper) const {
  constexpr int kMostHalvings = 6;
  const krRailPair beside = MakeRails(end);
  Section extension;
  for (double done = 0; done < length;) {
    done = std::min(done + tool_.radius / 4, length);
    krSwarfPathPoint position = end;
    position.isAfterGap = false;
    position.tool.point += way * done;
    if (!GiveWay(beside, dropper, position)) break;
    const krSwarfPathPoint last = extension.empty() ? end : extension.back();
    if (!AddWay(last, position, beside, dropper, kMostHalvings, extension)) break;
    extension.push_back(position);
  }
  return extension;
}

void krImpellerSwarfing::AddExtensions(const krBullNoseDropper& dropper, Section& section) const {
  // Neighbours may be as near as the tolerance, and their direction says little then.
  const auto findWay = [&](const Point& end, const auto& begin, const auto& last) {
    const auto other = std::find_if(begin, last, [&](const krSwarfPathPoint& position) {
      return cadcam::Distance(position.tool.point, end) > 10 * params_.GetCutTolerance();
    });
    return other == last ? Point() : (end - other->tool.point).Normalized();
  };
  if (section.empty()) return;
  const krSwarfPathPoint start = section.front(), end = section.back();
  Point startWay = findWay(start.tool.point, section.begin(), section.end());
  const Point endWay = findWay(end.tool.point, section.rbegin(), section.rend());
  if (startWay == Point()) return;
  const Point place = start.tool.point + start.tool.axis * tool_.centerHeight;
  const Point away = flank_.FindWayOut(place);
  startWay =
      (startWay * std::cos(params_.GetExtendAngle()) + away.Normalized() * std::sin(params_.GetExtendAngle()))
          .Normalized();

  const Section atEnd = Extend(end, endWay, params_.GetExtendPolylineLengthAtEnd(), dropper);
  section.insert(section.end(), atEnd.begin(), atEnd.end());
  const Section atStart = Extend(start, startWay, params_.GetExtendPolylineLengthAtFront(), dropper);
  if (atStart.empty()) return;
  section.front().isAfterGap = false;
  section.insert(section.begin(), atStart.rbegin(), atStart.rend());
  section.front().isAfterGap = true;
}

krImpellerSwarfing::Section krImpellerSwarfing::CalculateToolpath(const krBullNoseDropper& dropper) const {
  std::vector<std::optional<Place>> found(rails_.size());
  misc::krParallelFor({}, 0, static_cast<int32_t>(rails_.size()),
                      [&](int32_t i) { found[i] = PlaceTool(rails_[i], dropper); });
  std::vector<Place> places;
  for (const auto& place : found)
    if (place) places.push_back(*place);
  // Both move places, and so change how near neighbours stand.
  constexpr int kRounds = 3;
  for (int round = 0; round < kRounds; ++round) {
    LevelTurns(dropper, places);
    KeepTipsInOrder(dropper, places);
  }
  Section section;
  for (size_t i = 0; i < places.size(); ++i) {
    if (i == 0) {
      section.push_back(places[i].position);
      section.back().isAfterGap = true;
      continue;
    }
    // It rather turns fast than leaves a gap.
    const auto before = static_cast<std::ptrdiff_t>(section.size());
    AddPlaces(places[i - 1], places[i], dropper, true, 0, section);
    if (std::any_of(section.begin() + before, section.end(), std::mem_fn(&krSwarfPathPoint::isAfterGap))) {
      section.resize(before);
      AddPlaces(places[i - 1], places[i], dropper, false, 0, section);
    }
  }
  AddExtensions(dropper, section);
  return flatTip_ ? flatTip_->SlideDown(flank_, dropper, section) : section;
}
