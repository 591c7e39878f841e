#include "toolpathstrategies/multiblade/swarf/krimpellerswarfing.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/swarf/pairrails.h"

krImpellerSwarfing::krImpellerSwarfing(const krSwarfTool& tool, const krSwarfParams& params,
                                       const meshtools::krMeshes& driveSurfaces,
                                       const std::vector<Point>& lowerRail,
                                       const std::vector<Point>& upperRail, const krBlockedTest& isBlocked)
    : tool_(tool), params_(params), flank_(tool, params, driveSurfaces) {
  rails_ = FitRails(flank_, PairRails(flank_, lowerRail, upperRail), isBlocked);
  if (tool.taperAngle > 0 || tool.centerHeight >= tool.radius || params.GetCutTolerance() >= tool.radius)
    return;
  double height = 0;
  for (const krRailPair& rails : rails_)
    height = std::max(height, cadcam::Distance(rails.lower, rails.upper));
  flatTip_.emplace(driveSurfaces, tool, params, height + 2 * tool.radius);
}

// The flank is laid against the blade at both ends. Then they are pushed out, each by its share, until it is
// free everywhere.
std::optional<krImpellerSwarfing::Place> krImpellerSwarfing::PlaceTool(
    const krRailPair& rails, const krBullNoseDropper& dropper) const {
  constexpr int kMostRounds = 30, kFits = 3;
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
      place.lower = flank_.MoveToTouch(tool, std::min(tool_.centerHeight, middle));
      place.upper = flank_.MoveToTouch(tool, place.position.reach);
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
    const Point push = gouge.way * (gouge.depth / (share * share + (1 - share) * (1 - share)));
    place.lower += push * (1 - share);
    place.upper += push * share;
  }
  return {};
}

// Where the blade's side turns sharply, or a fillet leaves nothing of it, the tool would turn on the spot.
// Neighbours share such turns: who stands beside more of the blade gives way less, and rather along the blade
// than away from it.
void krImpellerSwarfing::LevelTurns(const krBullNoseDropper& dropper,
                                    std::vector<std::optional<Place>>& places) const {
  struct Turn {
    Place* place;
    Point center, axis, wayOut;
    double weight;
  };
  std::vector<Turn> turns;
  double length = 0;
  for (auto& place : places) {
    if (!place) continue;
    const cc::krStaticPos& tool = place->position.tool;
    const Point center = tool.point + tool.axis * tool_.radius;
    if (!turns.empty()) length += cadcam::Distance(turns.back().center, center);
    const double height =
        std::max(cadcam::Distance(place->rails.lower, place->rails.upper), tool_.radius / 50);
    turns.push_back({&*place, center, tool.axis,
                     flank_.FindWayOut((place->lower + place->upper) / 2).Normalized(), height * height});
  }
  const auto isLevel = [&](Turn& from, Turn& to) {
    constexpr double kFastest = 1000 * mathdef::kDegToRad;  // over the whole way
    const double most = kFastest * cadcam::Distance(from.center, to.center) / length;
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
  constexpr int kMostRounds = 300;
  bool areLevel = false;
  for (int round = 0; round < kMostRounds && !areLevel; ++round) {
    areLevel = true;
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
}

// Where the way from one place to the next cuts too deep, others come between them.
void krImpellerSwarfing::AddPlaces(const Place& from, const Place& to, const krBullNoseDropper& dropper,
                                   int depth, Section& section) const {
  constexpr int kMostHalvings = 8;
  const auto canGo = [&](const krSwarfPathPoint& start, const krSwarfPathPoint& end) {
    return flank_.IsWayFree(start, end) && flank_.StaysAboveHub(start, end, dropper);
  };
  bool isFree = canGo(from.position, to.position);
  if (!isFree && depth < kMostHalvings) {
    if (const auto between = PlaceTool(
            {(from.rails.lower + to.rails.lower) / 2, (from.rails.upper + to.rails.upper) / 2,
             (from.rails.way + to.rails.way) / 2, from.rails.keepsDirection || to.rails.keepsDirection},
            dropper)) {
      AddPlaces(from, *between, dropper, depth + 1, section);
      AddPlaces(*between, to, dropper, depth + 1, section);
      return;
    }
  }
  if (!isFree) {
    // Where a fillet suddenly holds the tool higher, it rises first or sinks last.
    const double rise = (to.position.tool.point - from.position.tool.point).Dot(to.position.tool.axis);
    krSwarfPathPoint above = rise > 0 ? from.position : to.position;
    above.tool.point += above.tool.axis * std::abs(rise);
    above.reach -= std::abs(rise);
    isFree = canGo(from.position, above) && canGo(above, to.position);
    if (isFree) section.push_back(above);
  }
  section.push_back(to.position);
  section.back().isAfterGap = !isFree;
}

// Beside the end of a twisted blade the tool gives way a little. The extension ends where that doesn't help.
krImpellerSwarfing::Section krImpellerSwarfing::Extend(const krSwarfPathPoint& end, const Point& way,
                                                       double length,
                                                       const krBullNoseDropper& dropper) const {
  const Point center = end.tool.point + end.tool.axis * tool_.centerHeight;
  const krRailPair beside{center, center + end.tool.axis * std::max(end.reach, tool_.radius)};
  const auto isPlaced = [&](krSwarfPathPoint& position) {
    constexpr int kMostRounds = 10;
    double lift = 0;
    for (int i = 0; i < kMostRounds && flank_.Drop(dropper, beside, position.tool, lift); ++i) {
      const krSwarfFlank::Gouge gouge = flank_.FindDeepestGouge(position);
      if (gouge.depth <= params_.GetCutTolerance() / 2) return true;
      position.tool.point += gouge.way * gouge.depth;
    }
    return false;
  };
  Section extension;
  constexpr int kMostHalvings = 6;
  // Whether the tool gets there without cutting too deep.
  const auto addBetween = [&](const auto& self, const krSwarfPathPoint& from, const krSwarfPathPoint& to,
                              int halvings) -> bool {
    if (flank_.IsWayFree(from, to)) return true;
    krSwarfPathPoint middle = GetBetween(from, to, 0.5);
    if (halvings == 0 || !isPlaced(middle) || !self(self, from, middle, halvings - 1)) return false;
    extension.push_back(middle);
    return self(self, middle, to, halvings - 1);
  };
  for (double done = 0; done < length;) {
    done = std::min(done + tool_.radius / 4, length);
    krSwarfPathPoint position = end;
    position.isAfterGap = false;
    position.tool.point += way * done;
    if (!isPlaced(position)) break;
    if (!addBetween(addBetween, extension.empty() ? end : extension.back(), position, kMostHalvings)) break;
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
  std::vector<std::optional<Place>> places(rails_.size());
  misc::krParallelFor({}, 0, static_cast<int32_t>(rails_.size()),
                      [&](int32_t i) { places[i] = PlaceTool(rails_[i], dropper); });
  LevelTurns(dropper, places);
  Section section;
  const Place* last = nullptr;
  for (const auto& place : places) {
    if (!place) continue;
    if (last) {
      AddPlaces(*last, *place, dropper, 0, section);
    } else {
      section.push_back(place->position);
      section.back().isAfterGap = true;
    }
    last = &*place;
  }
  AddExtensions(dropper, section);
  return flatTip_ ? flatTip_->SlideDown(flank_, dropper, section) : section;
}
