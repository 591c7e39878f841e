#include "toolpathstrategies/multiblade/swarf/krimpellerswarfing.h"

#include <algorithm>
#include <cmath>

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

double GetAngle(const krSwarfFlank::Point& from, const krSwarfFlank::Point& to) {
  return std::acos(std::clamp(from.Dot(to), -1.0, 1.0));
}

krSwarfRest MakeRestBeside(const krSwarfFlank& flank, std::vector<krRailPair> pairs) {
  for (krRailPair& pair : pairs) {
    pair.lowerOut = flank.FindNearest(pair.lower).wayOut;
    pair.upperOut = flank.FindNearest(pair.upper).wayOut;
  }
  return krSwarfRest(flank, pairs);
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
                                       const std::vector<Point>& upperRail, const krBullNoseDropper& floor,
                                       krSwarfLean lean, const krBlockedTest& isBlocked,
                                       const meshtools::krMeshes& whole,
                                       const RotConfSpace::krBladeRulings& rulings)
    : tool_(tool),
      params_(params),
      flank_(tool, params, driveSurfaces, whole),
      floor_(floor),
      pairs_(PairRails(flank_, lowerRail, upperRail, floor, lean)),
      rails_(FitRails(flank_, pairs_, floor, lean, isBlocked, rulings)),
      fastestTurn_(FindFastestTurn(rails_, tool.radius, params.GetUnits())) {
  if (tool.taperAngle > 0 || tool.centerHeight >= tool.radius || params.GetCutTolerance() >= tool.radius)
    return;
  double height = 0;
  for (const krRailPair& rails : rails_)
    height = std::max(height, cadcam::Distance(rails.lower, rails.upper));
  flatTip_.emplace(whole.empty() ? driveSurfaces : whole, tool, params, height + 2 * tool.radius);
}

krSwarfRest krImpellerSwarfing::MakeEvenRest() const {
  return MakeRestBeside(flank_, pairs_);
}

krSwarfRest krImpellerSwarfing::MakeSideRest(const RotConfSpace::krBladeRulings& rulings) const {
  std::vector<krRailPair> pairs;
  for (const auto& [foot, up] : rulings.GetLines()) {
    cc::krStaticPos tool;
    tool.point = foot;
    tool.axis = up.Normalized();
    const double corner = floor_.Drop(tool) ? (tool.point - foot).Dot(tool.axis) + tool_.radius : 0;
    if (corner < up.Length()) pairs.push_back({foot + tool.axis * std::max(corner, 0.0), foot + up});
  }
  return MakeRestBeside(flank_, std::move(pairs));
}

// The flank is laid against the blade. Where it still cuts too deep, both ends are pushed out, each by its
// share.
std::optional<krImpellerSwarfing::Place> krImpellerSwarfing::PlaceTool(const krRailPair& rails) const {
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
    if (!flank_.Drop(floor_, rails, tool, lift)) return {};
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

// On which the tool can turn from one place to the other. Flat tips slide down their axes later, and take
// little of the steps that lead up and down.
double krImpellerSwarfing::GetWay(const cc::krStaticPos& from, const cc::krStaticPos& to) const {
  constexpr double kOfSteps = 0.3;
  const Point way = GetCenter(to) - GetCenter(from), axis = (from.axis + to.axis) / 2;
  return (flatTip_ ? way - axis * ((1 - kOfSteps) * axis.Dot(way)) : way).Length();
}

// Where the blade's side turns sharply, or a fillet leaves nothing of it, the tool would turn on the spot.
// Neighbours share such turns: who stands beside more of the blade gives way less, and rather along the blade
// than away from it.
void krImpellerSwarfing::LevelTurns(std::vector<Place>& places) const {
  struct Turn {
    Place* place;
    Point axis, wayOut;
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
    const double height = std::max(cadcam::Distance(place.rails.lower, place.rails.upper), tool_.radius / 50);
    turns.push_back({&place, tool.axis, flank_.FindWayOut((place.lower + place.upper) / 2).Normalized(),
                     height * height});
  }
  const auto isLevel = [&](Turn& from, Turn& to) {
    const double most = fastestTurn_ * GetWay(from.place->position.tool, to.place->position.tool);
    const double angle = GetAngle(from.axis, to.axis);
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
  misc::krParallelForEach({}, turns, [&](const auto& turn) {
    Place& place = *turn.place;
    const Point& axis = turn.axis;
    if (axis == place.position.tool.axis) return;
    krRailPair rails = place.rails;
    rails.upper = rails.lower + axis * cadcam::Distance(rails.lower, rails.upper);
    rails.keepsDirection = true;
    if (const auto levelled = PlaceTool(rails)) place = *levelled;
  });
  if (!isClosed) return;
  places.push_back(places.front());
  places.back().rails.way = places.back().position.way = wayRound;
}

// By the rails, or where the tip would run back from there, by how the tool stands at both places.
std::optional<krImpellerSwarfing::Place> krImpellerSwarfing::PlaceBetween(const Place& from,
                                                                          const Place& to) const {
  krRailPair rails = GetBetween(from.rails, to.rails);
  const auto place = PlaceTool(rails);
  if (place && IsBetween(from.position, place->position, to.position)) return place;
  rails.lower = (from.lower + to.lower) / 2;
  rails.upper = (from.upper + to.upper) / 2;
  rails.keepsDirection = true;
  const auto other = PlaceTool(rails);
  return other ? other : place;
}

// Where the tool leans along the blade, a hair more moves its tip a lot. Places from which the tip would run
// back are found again between their neighbours, or left out.
void krImpellerSwarfing::KeepTipsInOrder(std::vector<Place>& places) const {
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
    misc::krParallelForEach({}, turns, [&](size_t turn, size_t i) {
      found[i] = PlaceBetween(places[turn - 1], places[turn + 1]);
    });
    for (size_t i = 0; i < turns.size(); ++i)
      if (found[i]) places[turns[i]] = *found[i];
  }
  while (findTurns())
    for (size_t i = turns.size(); i-- > 0;) places.erase(places.begin() + turns[i]);
}

bool krImpellerSwarfing::CanGo(const krSwarfPathPoint& from, const krSwarfPathPoint& to) const {
  return flank_.IsWayFree(from, to) && flank_.StaysAboveHub(from, to, floor_);
}

// Where the way from one place to the next cuts too deep, others come between them.
void krImpellerSwarfing::AddPlaces(const Place& from, const Place& to, int depth, Section& section) const {
  constexpr int kMostHalvings = 8;
  bool isFree = CanGo(from.position, to.position);
  if (!isFree && depth < kMostHalvings) {
    auto between = PlaceBetween(from, to);
    if (between && IsBetween(from.position, between->position, to.position)) {
      AddPlaces(from, *between, depth + 1, section);
      AddPlaces(*between, to, depth + 1, section);
      return;
    }
  }
  if (!isFree) {
    // Where a fillet suddenly holds the tool higher, it rises first or sinks last.
    const double rise = (to.position.tool.point - from.position.tool.point).Dot(to.position.tool.axis);
    krSwarfPathPoint above = rise > 0 ? from.position : to.position;
    above.tool.point += above.tool.axis * std::abs(rise);
    above.reach -= std::abs(rise);
    isFree = CanGo(from.position, above) && CanGo(above, to.position);
    if (isFree) section.push_back(above);
  }
  if (!isFree) {
    // On either side of an edge the flank fits, and between there is no place where it does.
    const size_t before = section.size();
    const auto giveWay = [&](krSwarfPathPoint& position) {
      return GiveWay(MakeRails(from.position), position);
    };
    isFree = AddWay(from.position, to.position, giveWay, kMostHalvings, section);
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
bool krImpellerSwarfing::GiveWay(const krRailPair& beside, krSwarfPathPoint& position) const {
  constexpr int kMostRounds = 10;
  double lift = 0;
  for (int i = 0; i < kMostRounds && flank_.Drop(floor_, beside, position.tool, lift); ++i) {
    const krSwarfFlank::Gouge gouge = flank_.FindDeepestGouge(position);
    if (gouge.depth <= params_.GetCutTolerance() / 2) return true;
    position.tool.point += gouge.way * gouge.depth;
  }
  return false;
}

// The places between, at which the tool gives way. False if it doesn't get there without cutting too deep.
bool krImpellerSwarfing::AddWay(const krSwarfPathPoint& from, const krSwarfPathPoint& to,
                                const GiveWayStep& giveWay, int halvings, Section& section) const {
  if (CanGo(from, to)) return true;
  krSwarfPathPoint middle = GetBetween(from, to, 0.5);
  if (halvings == 0 || !giveWay(middle) || !AddWay(from, middle, giveWay, halvings - 1, section))
    return false;
  section.push_back(middle);
  return AddWay(middle, to, giveWay, halvings - 1, section);
}

// Out of blade and hub, while it keeps its direction and doesn't sink. False where that doesn't help.
bool krImpellerSwarfing::PushOff(krSwarfPathPoint& position) const {
  constexpr int kMostRounds = 10;
  cc::krStaticPos& tool = position.tool;
  for (int i = 0; i < kMostRounds; ++i) {
    cc::krStaticPos onHub = tool;
    if (!floor_.Drop(onHub)) return false;
    if ((onHub.point - tool.point).Dot(tool.axis) > 0) tool = onHub;
    const krSwarfFlank::Gouge gouge = flank_.FindDeepestGouge(position);
    if (gouge.depth <= params_.GetCutTolerance() / 2) return true;
    tool.point += gouge.way * gouge.depth;
  }
  return false;
}

// The same way, on which the tool turns evenly from its first direction to the last. Empty if it can't.
krImpellerSwarfing::Section krImpellerSwarfing::TurnEvenly(std::span<const krSwarfPathPoint> stretch) const {
  constexpr int kMostHalvings = 6;
  std::vector<double> ways{0};
  for (size_t i = 1; i < stretch.size(); ++i)
    ways.push_back(ways.back() + GetWay(stretch[i - 1].tool, stretch[i].tool));
  if (ways.back() == 0) return {};
  const auto pushOff = [&](krSwarfPathPoint& position) { return PushOff(position); };
  Section even{stretch.front()};
  for (size_t i = 1; i < stretch.size(); ++i) {
    krSwarfPathPoint position = stretch[i];
    if (i + 1 < stretch.size()) {
      position.tool.axis =
          mathdef::TurnTowards(stretch.front().tool.axis, stretch.back().tool.axis, ways[i] / ways.back());
      position.tool.point += GetCenter(stretch[i].tool) - GetCenter(position.tool);
      if (!pushOff(position)) return {};
    }
    const krSwarfPathPoint last = even.back();
    if (!AddWay(last, position, pushOff, kMostHalvings, even)) return {};
    even.push_back(position);
  }
  return even;
}

// Where a fillet suddenly holds the tool higher, the places between two others lie on either side of that
// step, and the tool would turn between some that are close together. Their neighbours share such turns.
void krImpellerSwarfing::SpreadTurns(Section& section) const {
  constexpr double kSlack = 1.25, kHarmless = 1 * mathdef::kDegToRad;
  const auto getSpare = [&](size_t from, size_t to) {
    double way = 0;
    for (size_t i = from; i < to; ++i) way += GetWay(section[i].tool, section[i + 1].tool);
    return kSlack * fastestTurn_ * way - GetAngle(section[from].tool.axis, section[to].tool.axis);
  };
  size_t begin = 0;  // of the moves that are too fast
  for (size_t i = 1; i < section.size(); ++i) {
    if (section[i].isAfterGap || getSpare(begin, i) >= 0) begin = i;
    if (getSpare(begin, i) >= -kHarmless) continue;
    size_t first = begin, last = i;
    while (getSpare(first, last) < 0) {
      const bool canGoBack = !section[first].isAfterGap,
                 canGoOn = last + 1 < section.size() && !section[last + 1].isAfterGap;
      if (!canGoBack && !canGoOn) break;
      if (!canGoOn || (canGoBack && getSpare(first - 1, last) > getSpare(first, last + 1))) {
        --first;
      } else {
        ++last;
      }
    }
    const Section even = TurnEvenly(std::span(section).subspan(first, last - first + 1));
    if (!even.empty()) {
      section.insert(section.erase(section.begin() + first, section.begin() + last + 1), even.begin(),
                     even.end());
      i = first + even.size() - 1;
    }
    begin = i;
  }
}

// Beside the end of a twisted blade the tool gives way a little. The extension ends where that doesn't help.
krImpellerSwarfing::Section krImpellerSwarfing::Extend(const krSwarfPathPoint& end, const Point& way,
                                                       double length) const {
  constexpr int kMostHalvings = 6;
  const auto giveWay = [&](krSwarfPathPoint& position) { return GiveWay(MakeRails(end), position); };
  Section extension;
  for (double done = 0; done < length;) {
    done = std::min(done + tool_.radius / 4, length);
    krSwarfPathPoint position = end;
    position.isAfterGap = false;
    position.tool.point += way * done;
    if (!giveWay(position)) break;
    const krSwarfPathPoint last = extension.empty() ? end : extension.back();
    if (!AddWay(last, position, giveWay, kMostHalvings, extension)) break;
    extension.push_back(position);
  }
  return extension;
}

void krImpellerSwarfing::AddExtensions(Section& section) const {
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

  const Section atEnd = Extend(end, endWay, params_.GetExtendPolylineLengthAtEnd());
  section.insert(section.end(), atEnd.begin(), atEnd.end());
  const Section atStart = Extend(start, startWay, params_.GetExtendPolylineLengthAtFront());
  if (atStart.empty()) return;
  section.front().isAfterGap = false;
  section.insert(section.begin(), atStart.rbegin(), atStart.rend());
  section.front().isAfterGap = true;
}

krImpellerSwarfing::Section krImpellerSwarfing::CalculateToolpath() const {
  std::vector<std::optional<Place>> found(rails_.size());
  misc::krParallelForEach({}, rails_,
                          [&](const krRailPair& rails, size_t i) { found[i] = PlaceTool(rails); });
  std::vector<Place> places;
  for (const auto& place : found)
    if (place) places.push_back(*place);
  // Both move places, and so change how near neighbours stand.
  constexpr int kRounds = 3;
  for (int round = 0; round < kRounds; ++round) {
    LevelTurns(places);
    KeepTipsInOrder(places);
  }
  Section section;
  for (size_t i = 0; i < places.size(); ++i) {
    if (i == 0) {
      section.push_back(places[i].position);
      section.back().isAfterGap = true;
      continue;
    }
    AddPlaces(places[i - 1], places[i], 0, section);
  }
  SpreadTurns(section);
  AddExtensions(section);
  return flatTip_ ? flatTip_->SlideDown(flank_, floor_, section) : section;
}
