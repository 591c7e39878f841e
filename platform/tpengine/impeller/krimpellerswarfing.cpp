/*
 * Leads a tool with its flank along a blade, between a lower and an upper rail, and returns the
 * tool's positions in order. CalculateToolpath pairs points of the rails, moves them off the blade
 * and lets PlaceTool turn each pair into a free position. AddPlaces then joins neighbours, with
 * more positions between them where needed, and AddExtensions lengthens both ends.
 * FindDeepestGouge is the common measure: it sees the drive surfaces alone, while the dropper sets
 * the tool's height, so a changed position needs both again. A position with isAfterGap has no
 * checked way from the one before.
 */
#include "platform/tpengine/impeller/krimpellerswarfing.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "mathdef/krlinearspline.h"
#include "misc/krparallelfor.h"

namespace {

using Point = cc::krStaticPos::Point;
using Points = std::vector<Point>;
using Curve = mathdef::krLinearSpline<double, Point>;

// The keys count up from 0 in the order of the meshes. The map holds bare pointers and keeps no
// mesh alive.
std::map<int, const cadcam::krTMesh<double>*> NumberMeshes(const meshtools::krMeshes& meshes) {
  std::map<int, const cadcam::krTMesh<double>*> numbered;
  for (const auto& mesh : meshes) numbered.emplace(static_cast<int>(numbered.size()), mesh.Get());
  return numbered;
}

// The parameter of each point is the length of the way to it: points (0,0,0), (3,0,0) and (3,4,0)
// get 0, 3 and 7. Callers read the last parameter as the whole length, so the range must not be
// empty.
Curve MeasureCurve(Points::const_iterator first, Points::const_iterator last) {
  Curve curve;
  double length = 0;
  for (auto point = first; point != last; ++point) {
    if (point != first) length += cadcam::Distance(*std::prev(point), *point);
    curve.Insert(length, *point);
  }
  return curve;
}

// Where a rail that goes round the blade turns back.
Points::const_iterator FindFarthest(const Points& rail) {
  // On a rail that doesn't come back this is its last point, and PairRails then finds no way back.
  return std::max_element(rail.begin(), rail.end(), [&](const Point& a, const Point& b) {
    return cadcam::Distance(a, rail.front()) < cadcam::Distance(b, rail.front());
  });
}

struct RailPoints {
  Point lower, upper;
};

// Points that lie at the same part of the way along both rails, there and back.
std::vector<RailPoints> PairRails(const Points& lower, const Points& upper, double step) {
  std::vector<RailPoints> pairs;
  const auto lowerTurn = FindFarthest(lower), upperTurn = FindFarthest(upper);
  const auto add = [&](const Curve& a, const Curve& b) {
    const double lengthA = a.GetElements().back().parameter, lengthB = b.GetElements().back().parameter;
    // The longer rail sets the count for both, so that neither has points further apart than the
    // step: lengths 10 and 7 with step 2 give 5 steps, of 2 and 1.4.
    const int count = static_cast<int>(std::ceil(std::max(lengthA, lengthB) / step));
    // The way back begins at the turn, which the way there has already added.
    for (int i = pairs.empty() ? 0 : 1; i <= count; ++i)
      pairs.push_back({a.Evaluate(lengthA * i / count), b.Evaluate(lengthB * i / count)});
  };
  add(MeasureCurve(lower.begin(), lowerTurn + 1), MeasureCurve(upper.begin(), upperTurn + 1));
  if (lowerTurn + 1 != lower.end() && upperTurn + 1 != upper.end())
    add(MeasureCurve(lowerTurn, lower.end()), MeasureCurve(upperTurn, upper.end()));
  return pairs;
}

// Rails that go round the blade may do so either way.
bool RunOppositeWays(const Points& lower, const Points& upper) {
  // The ends of a closed rail lie together and tell nothing about its direction, so places at a
  // quarter and three quarters of the length are compared. If the upper rail runs the other way,
  // its quarter lies near the lower one's three quarters, and the crosswise sum is the smaller
  // one.
  const auto get = [](const Points& rail, double share) {
    const Curve curve = MeasureCurve(rail.begin(), rail.end());
    return curve.Evaluate(share * curve.GetElements().back().parameter);
  };
  const Point a = get(lower, 0.25), b = get(lower, 0.75), c = get(upper, 0.25), d = get(upper, 0.75);
  return cadcam::Distance(a, c) + cadcam::Distance(b, d) > cadcam::Distance(a, d) + cadcam::Distance(b, c);
}

// Moves all points away from the blade, whichever way its surfaces face: outwards is where a rail that goes
// round the blade has its outside.
void MoveOutwards(std::vector<RailPoints>& pairs, double distance) {
  // Each way is the rail's direction crossed with the direction up the blade, so its sign depends
  // on how the rail runs. Counterclockwise round an upright blade, at (1,0,0), it is (0,1,0) x
  // (0,0,1) = (1,0,0), outwards; clockwise it is (-1,0,0). The sum over all points tells which
  // case holds, and one sign then serves them all, even where the blade is hollow.
  std::vector<RailPoints> ways(pairs.size());
  Point middle;
  for (const RailPoints& pair : pairs) middle = middle + pair.lower / static_cast<double>(pairs.size());
  double outside = 0;
  for (size_t i = 0; i < pairs.size(); ++i) {
    const RailPoints &before = pairs[i == 0 ? 0 : i - 1], &after = pairs[std::min(i + 1, pairs.size() - 1)];
    const Point up = pairs[i].upper - pairs[i].lower;
    ways[i] = {(after.lower - before.lower).Cross(up), (after.upper - before.upper).Cross(up)};
    outside += (pairs[i].lower - middle).Dot(ways[i].lower);
  }
  // This needs a loop of its own: the sign is known only after the last point, and the ways have
  // to come from neighbours that haven't moved yet.
  for (size_t i = 0; i < pairs.size(); ++i) {
    pairs[i].lower += ways[i].lower.Normalized() * std::copysign(distance, outside);
    pairs[i].upper += ways[i].upper.Normalized() * std::copysign(distance, outside);
  }
}

// Tools turn evenly.
krSwarfPathPoint GetBetween(const krSwarfPathPoint& from, const krSwarfPathPoint& to, double share) {
  const auto mix = [&](const auto& a, const auto& b) { return a * (1 - share) + b * share; };
  return {{mix(from.tool.point, to.tool.point), mathdef::TurnTowards(from.tool.axis, to.tool.axis, share),
           from.tool.reference},
          mix(from.reach, to.reach)};
}

}  // namespace

krImpellerSwarfing::krImpellerSwarfing(const krSwarfTool& tool, const krSwarfParams& params,
                                       const meshtools::krMeshes& driveSurfaces)
    : tool_(tool), params_(params), surfaces_(NumberMeshes(driveSurfaces)) {}

// As far from the surface as the lower end of the flank is from the tool's axis.
Point krImpellerSwarfing::MoveOff(const Point& point) const {
  // The point stays on its side of the surface, so it must already stand off the blade on the
  // outside. With radius 5 and 0.2 of stock, a point 3 away ends 5.2 away.
  const auto nearest = surfaces_.FindClosest(point);
  return nearest.closest + (point - nearest.closest).Normalized() * (tool_.radius + params_.GetStockRemain());
}

// A corner of the blade may touch as deep as its side, elsewhere on the tool: each peak is looked at closely.
krImpellerSwarfing::Gouge krImpellerSwarfing::FindDeepestGouge(const krSwarfPathPoint& position) const {
  // The blade's top also touches a ball in the tool whose centre lies up to a radius above it.
  const double length = std::max(0.0, position.reach - tool_.centerHeight + tool_.radius);
  const auto measure = [&](double height) -> Gouge {
    const Point place = position.tool.point + position.tool.axis * (tool_.centerHeight + height);
    const auto nearest = surfaces_.FindClosest(place);
    if (nearest.distance == 0) return {};
    // A ball round a place on the axis that touches a tapered flank grows with the height: with
    // radius 2, a taper of 30 degrees and no stock it is 2 + 10 * 0.5 = 7 at height 10. A positive
    // depth means that the surface is nearer than that.
    const double needed = tool_.radius + params_.GetStockRemain() + height * std::sin(tool_.taperAngle);
    return {needed - nearest.distance, place, (place - nearest.closest) / nearest.distance};
  };
  // Samples lie at most half a radius apart: length 30 and radius 5 give 13 steps of about 2.3.
  const int steps = 1 + static_cast<int>(2 * length / tool_.radius);
  std::vector<Gouge> samples;
  for (int i = 0; i <= steps; ++i) samples.push_back(measure(length * i / steps));
  Gouge deepest;
  for (int i = 0; i <= steps; ++i) {
    Gouge peak = samples[i];
    // Equal neighbours both count as peaks, so a flat stretch isn't lost.
    if (peak.depth < samples[std::max(i - 1, 0)].depth || peak.depth < samples[std::min(i + 1, steps)].depth)
      continue;
    double peakHeight = length * i / steps;
    for (double step = length / steps / 2; step > tool_.radius / 50; step /= 2) {
      // Both heights are fixed before the inner loop starts, so a deeper place found below doesn't
      // shift the one tried above.
      for (const double height : {std::max(0.0, peakHeight - step), std::min(length, peakHeight + step)}) {
        const Gouge gouge = measure(height);
        if (gouge.depth <= peak.depth) continue;
        peak = gouge;
        peakHeight = height;
      }
    }
    if (peak.depth > deepest.depth) deepest = peak;
  }
  return deepest;
}

// Both ends are pushed out, each by its share, until the flank is free.
std::optional<krImpellerSwarfing::Place> krImpellerSwarfing::PlaceTool(
    const Point& lower, const Point& upper, const krBullNoseDropper& dropper) const {
  constexpr int kMostRounds = 30;
  Place place{MoveOff(lower), MoveOff(upper), {}};
  for (int i = 0; i < kMostRounds; ++i) {
    const Point way = place.upper - place.lower;
    const double length = way.Length();
    // Ends this close give no reliable axis.
    if (!(length > params_.GetCutTolerance())) return {};
    cc::krStaticPos& tool = place.position.tool;
    tool.axis = way / length;
    tool.point = place.lower - tool.axis * tool_.centerHeight;
    if (!dropper.Drop(tool)) return {};
    // The drop may have moved the tool's point, so the reach is measured after it.
    place.position.reach = (place.upper - tool.point).Dot(tool.axis);
    const Gouge gouge = FindDeepestGouge(place.position);
    // Half the tolerance is left over for the ways between places, which IsWayFree checks against
    // all of it.
    if (gouge.depth <= params_.GetCutTolerance() / 2) return place;
    const double share = std::clamp((gouge.place - place.lower).Dot(tool.axis) / length, 0.0, 1.0);
    // The divisor makes the touching place itself move by the whole depth. With depth 0.1 and
    // share 0.25 it is 0.625, so the push is 0.16: the lower end moves by 0.12, the upper by 0.04,
    // and the place between by 0.75 * 0.12 + 0.25 * 0.04 = 0.1.
    const Point push = gouge.way * (gouge.depth / (share * share + (1 - share) * (1 - share)));
    place.lower += push * (1 - share);
    place.upper += push * share;
  }
  return {};
}

// While the tool turns, it may cut deepest anywhere between.
bool krImpellerSwarfing::IsWayFree(const krSwarfPathPoint& from, const krSwarfPathPoint& to) const {
  constexpr int kFewestSteps = 4;
  const double length = cadcam::Distance(from.tool.point, to.tool.point);
  // The lower bound matters where the tool turns while its point hardly moves. The ends aren't
  // checked here: callers pass positions that are already placed.
  const int steps = std::max(kFewestSteps, static_cast<int>(std::ceil(4 * length / tool_.radius)));
  for (int i = 1; i < steps; ++i) {
    const krSwarfPathPoint between = GetBetween(from, to, static_cast<double>(i) / steps);
    if (FindDeepestGouge(between).depth > params_.GetCutTolerance()) return false;
  }
  return true;
}

// Where the way from one place to the next cuts too deep, others come between them.
void krImpellerSwarfing::AddPlaces(const Place& from, const Place& to, const krBullNoseDropper& dropper,
                                   int depth, Section& section) const {
  constexpr int kMostHalvings = 8;
  const krSwarfPathPoint middle = GetBetween(from.position, to.position, 0.5);
  cc::krStaticPos onHub = middle.tool;
  // The way between must not run below where the dropper would put the tool: a drop that lifts the
  // middle by more than half the tolerance along the axis counts as not free.
  const bool isFree = IsWayFree(from.position, to.position) && dropper.Drop(onHub) &&
                      (onHub.point - middle.tool.point).Dot(onHub.axis) <= params_.GetCutTolerance() / 2;
  if (!isFree && depth < kMostHalvings) {
    if (const auto between = PlaceTool((from.lower + to.lower) / 2, (from.upper + to.upper) / 2, dropper)) {
      AddPlaces(from, *between, dropper, depth + 1, section);
      AddPlaces(*between, to, dropper, depth + 1, section);
      return;
    }
  }
  // Only the end of the way is added, since its start is already in the section. If halving is
  // used up or finds no place, the end still comes in, but marked as after a gap.
  section.push_back(to.position);
  section.back().isAfterGap = !isFree;
}

// Beside the end of a twisted blade the tool gives way a little. The extension ends where that doesn't help.
krImpellerSwarfing::Section krImpellerSwarfing::Extend(const krSwarfPathPoint& end, const Point& way,
                                                       double length,
                                                       const krBullNoseDropper& dropper) const {
  // Unlike in PlaceTool the whole tool is shifted and its axis stays. Each shift may change the
  // height, so the next round drops it again.
  const auto isPlaced = [&](krSwarfPathPoint& position) {
    constexpr int kMostRounds = 10;
    for (int i = 0; i < kMostRounds && dropper.Drop(position.tool); ++i) {
      const Gouge gouge = FindDeepestGouge(position);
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
    if (IsWayFree(from, to)) return true;
    krSwarfPathPoint middle = GetBetween(from, to, 0.5);
    if (halvings == 0 || !isPlaced(middle) || !self(self, from, middle, halvings - 1)) return false;
    // The start may be a reference into the extension, which this call can invalidate, so it must
    // not be read from here on. Places added before a failure stay, as each was reached from the
    // one before.
    extension.push_back(middle);
    return self(self, middle, to, halvings - 1);
  };
  for (double done = 0; done < length;) {
    done = std::min(done + tool_.radius / 4, length);
    krSwarfPathPoint position = end;
    position.isAfterGap = false;
    // Each position is set out from the end itself, not from the last one, so that sideways shifts
    // don't add up.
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
  // These are copies because the insertions below would invalidate references.
  const krSwarfPathPoint start = section.front(), end = section.back();
  Point startWay = findWay(start.tool.point, section.begin(), section.end());
  const Point endWay = findWay(end.tool.point, section.rbegin(), section.rend());
  if (startWay == Point()) return;
  const Point place = start.tool.point + start.tool.axis * tool_.centerHeight;
  const Point away = place - surfaces_.FindClosest(place).closest;
  // With angle 0 the extension goes straight on; a larger one leads it away from the blade. The
  // two directions needn't be at right angles, so their sum is normalized again.
  startWay =
      (startWay * std::cos(params_.GetExtendAngle()) + away.Normalized() * std::sin(params_.GetExtendAngle()))
          .Normalized();

  const Section atEnd = Extend(end, endWay, params_.GetExtendPolylineLengthAtEnd(), dropper);
  section.insert(section.end(), atEnd.begin(), atEnd.end());
  const Section atStart = Extend(start, startWay, params_.GetExtendPolylineLengthAtFront(), dropper);
  if (atStart.empty()) return;
  section.front().isAfterGap = false;
  // The extension was built from the blade outwards but is travelled inwards, so it goes in
  // reversed. The mark for a gap moves from the old first position to the new one.
  section.insert(section.begin(), atStart.rbegin(), atStart.rend());
  section.front().isAfterGap = true;
}

krImpellerSwarfing::Section krImpellerSwarfing::CalculateToolpath(Points lower, Points upper,
                                                                  const krBullNoseDropper& dropper) const {
  if (RunOppositeWays(lower, upper)) std::reverse(upper.begin(), upper.end());
  std::vector<RailPoints> rails = PairRails(lower, upper, tool_.radius / 2);
  // This distance is rough and only brings the points to the right side; MoveOff then sets the
  // exact one.
  MoveOutwards(rails, tool_.radius);
  std::vector<std::optional<Place>> places(rails.size());
  // Each call writes its own entry, so the order along the rails is kept for joining them
  // afterwards.
  misc::krParallelFor({}, 0, static_cast<int32_t>(rails.size()),
                      [&](int32_t i) { places[i] = PlaceTool(rails[i].lower, rails[i].upper, dropper); });
  Section section;
  for (size_t i = 0; i < places.size(); ++i) {
    // A pair without a place is left out, and the next one that has a place starts after a gap.
    if (!places[i]) continue;
    if (i > 0 && places[i - 1]) {
      AddPlaces(*places[i - 1], *places[i], dropper, 0, section);
    } else {
      section.push_back(places[i]->position);
      section.back().isAfterGap = true;
    }
  }
  AddExtensions(dropper, section);
  return section;
}
