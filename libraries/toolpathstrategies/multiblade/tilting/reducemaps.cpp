/*
 * Picks one target direction for the positions of a cut from their maps of free directions.
 * Samples with a given lead first get intervals of free side tilts, which are matched along the
 * cut before one tilt is chosen. Samples with a current direction take the nearest free one,
 * extended positions follow their neighbours, and the rest is interpolated. All results are kept
 * in the infos, where later steps read the flags, targets and working leads of earlier ones, so
 * the order of the steps matters.
 */
#include "toolpathstrategies/multiblade/tilting/reducemaps.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "cadcam/intersect/krparameterintervals.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/krsequence.h"

namespace RotConfSpace {
namespace {

using namespace cadcam::krContourArcFitterInternal;
using mathdef::kDegToRad;
using mathdef::kPi;
using Intervals = std::vector<double>;
using Point = krToolPosition::Point;

// The widest tilt bounds only the first search. Ranges found after giving up the lead, and
// searches out of a gap, may go beyond it.
constexpr double kWidestSideTilt = 60 * kDegToRad, kSideTiltStep = kDegToRad,
                 kSideTiltAccuracy = 0.01 * kDegToRad;
constexpr double kNeighbourReach = 5 * kDegToRad;
constexpr double kConnectedShare = 0.25;  // of the narrower one that two intervals have to share
constexpr int kGapSamples = 7;
// Makes up for rounding at the ends of searches and moves a start just past a place already seen.
constexpr double kNudge = 1e-12;

// Owns neither of the two. The cut and the infos must outlive it.
struct Stop {
  krToolPosition* position;
  krPositionTiltInfo* info;

  // Once a side tilt was set or has failed, a later call leaves the position's range and target to
  // stand, until those flags are cleared.
  bool TakesLeadTilt() const {
    return info->mapComputed && info->leadTiltGiven && !info->sideTiltSet && !info->sideTiltFailed;
  }
  void SetTarget(const krAnglePair& target) const {
    info->target = target;
    info->hasTarget = true;
    info->targetFilled = false;
  }
};

// The side tilts of one position at its working lead.
class SideTilts {
 public:
  SideTilts(const collMap::krVirtualRotator& frame, krPositionTiltInfo& info) : frame_(frame), info_(info) {}

  krAnglePair GetAngles(double side) const {
    return AnglesFromDirection(frame_, info_.GetDirection(info_.workingLead, side));
  }
  // Depends on the working lead, so that has to be set before any tilt is tested.
  bool IsFree(double side) const { return IsInside(info_.rawMap, GetAngles(side), true); }

  // Halves the distance between a blocked and a free tilt, in either direction. From one step of 1
  // degree it takes 7 halvings to get below 0.01. It returns the free side, so that the result can
  // be used as a tilt.
  double RefineBoundary(double blocked, double free) const {
    while (std::abs(free - blocked) > kSideTiltAccuracy) {
      const double middle = (free + blocked) / 2;
      (IsFree(middle) ? free : blocked) = middle;
    }
    return free;
  }

  // The first free tilt on the way, without its start.
  std::optional<double> FindFree(double from, double to) const {
    const double step = to < from ? -kSideTiltStep : kSideTiltStep;
    for (int i = 1; std::abs(i * step) <= std::abs(to - from) + kNudge; ++i) {
      const double side = from + i * step;
      if (IsFree(side)) return RefineBoundary(side - step, side);
    }
    return {};
  }
  // From a tilt within the free range, which may lie beyond a right angle.
  std::optional<double> FindFreeBelow(double side) const {
    return FindFree(side, std::min(-kPi / 2, info_.sideTilts.front()));
  }
  std::optional<double> FindFreeAbove(double side) const {
    return FindFree(side, std::max(kPi / 2, info_.sideTilts.back()));
  }

  void InitRange() {
    info_.workingLead = info_.prescribedLead;
    info_.sideTilts.clear();
    // Searches inwards from both ends. If tilts from -20 to 35 degrees are free, the range becomes
    // about {-20, 35}. Blocked parts in between go unnoticed here and are left to
    // ConstrainByNeighbour.
    const auto low =
        IsFree(-kWidestSideTilt) ? -kWidestSideTilt : FindFree(-kWidestSideTilt, kWidestSideTilt);
    const auto high = IsFree(kWidestSideTilt) ? kWidestSideTilt : FindFree(kWidestSideTilt, -kWidestSideTilt);
    if (low && high && *low < *high) {
      info_.sideTilts = {*low, *high};
    } else {
      AdjustLead();
    }
  }

  // Takes out what is blocked where the neighbour's free range ends or has gaps, so that both bend the same
  // way round an obstacle.
  void ConstrainByNeighbour(const Intervals& neighbour) {
    // The start is in radians and lies below all tilts. Every gap taken out moves it on, so the
    // loop comes to an end.
    for (double from = -10; RemoveOneGap(neighbour, from);) {
    }
  }

 private:
  // Gives up the lead for the nearest one at which a side tilt is free.
  void AdjustLead() {
    using namespace collMap;
    // Shrunk a little, so that the nearest point doesn't lie right on the edge, where IsFree might
    // deny it. If nothing is left, there are no side tilts and the position fails later.
    const krSweepPolySet map = Transpose(
        ErodeAzimuthOnSphere(Transpose(ErodeY(info_.rawMap, kSideTiltAccuracy)), kSideTiltAccuracy));
    if (map.IsEmpty()) return;
    const krSequenceCoarseToFineMiddleToBorders sides(-kWidestSideTilt, kWidestSideTilt, kSideTiltStep);
    krNearestPoint best;
    for (uint32_t i = 0; i < sides.GetCount() && best.squaredDistance > 0; ++i) {
      best = FindNearestPoint(map, GetAngles(sides.GetValue(i)), krXAxis::Angle, best);
    }
    const Point direction = DirectionFromAngles(frame_, best.point);
    const double side = info_.GetSide(direction);
    // Must be set before IsFree, which tests at this lead.
    info_.workingLead = info_.GetLead(direction);
    // Otherwise an interval is built round this tilt. The nudges keep it from being empty when the
    // tilt itself is beyond the widest one.
    if (!IsFree(side)) return;
    // Below a shroud all that is free may lie beyond the widest side tilt.
    AddInterval(info_.sideTilts, RefineBoundary(std::min(-kWidestSideTilt, side), side - kNudge),
                RefineBoundary(std::max(kWidestSideTilt, side), side + kNudge));
  }

  bool RemoveOneGap(const Intervals& neighbour, double& from);

  const collMap::krVirtualRotator& frame_;
  krPositionTiltInfo& info_;
};

// Intervals from 0 to 40 and from 30 to 50 share 10, more than a quarter of 20, and are connected.
// With 35 to 55 they share just 5, which isn't enough.
bool AreConnected(const double* a, const double* b) {
  return std::min(a[1], b[1]) - std::max(a[0], b[0]) > kConnectedShare * std::min(a[1] - a[0], b[1] - b[0]);
}

// Where the neighbour doesn't have what lies in these intervals.
Intervals FindDifferences(const Intervals& own, const Intervals& neighbour) {
  // For an own range of -60 to 60 and a neighbour with -60 to -10 and 20 to 60, the gap gives -11
  // to 21, a margin of 1 degree included. If the neighbour only begins at -30, just -35 to -30 is
  // returned, as obstacles are sought close to its end. Intervals without a connected partner give
  // nothing.
  Intervals differences;
  for (size_t i = 0; i < own.size(); i += 2) {
    std::optional<double> end;
    for (size_t j = 0; j < neighbour.size(); j += 2) {
      if (!AreConnected(&own[i], &neighbour[j])) continue;
      if (end) {
        const double margin = std::min(kSideTiltStep, kConnectedShare * (neighbour[j] - *end));
        AddInterval(differences, *end - margin, neighbour[j] + margin);
      } else if (neighbour[j] - own[i] > kNeighbourReach) {
        AddInterval(differences, neighbour[j] - kNeighbourReach, neighbour[j]);
      }
      end = neighbour[j + 1];
    }
    if (end && own[i + 1] - *end > kNeighbourReach) AddInterval(differences, *end, *end + kNeighbourReach);
  }
  return differences;
}

bool SideTilts::RemoveOneGap(const Intervals& neighbour, double& from) {
  Intervals tested = FindDifferences(info_.sideTilts, neighbour);
  // Only what is still in the own range and not yet passed is worth testing.
  IntersectIntervals(tested, info_.sideTilts);
  IntersectIntervals(tested, {from, kIntervalLimit});
  for (size_t i = 0; i < tested.size(); i += 2) {
    const krSequenceCoarseToFineMiddleToBorders sides(tested[i], tested[i + 1], kSideTiltAccuracy);
    for (uint32_t j = 0; j < std::min<uint32_t>(kGapSamples, sides.GetCount()); ++j) {
      const double side = sides.GetValue(j);
      if (IsFree(side)) continue;
      // A gap needs free tilts on both sides. If 5 is blocked and the nearest free tilts are -5
      // and 12, a range of -60 to 60 becomes -60 to -5 and 12 to 60.
      const auto below = FindFreeBelow(side), above = FindFreeAbove(side);
      if (!below || !above) continue;
      SubtractInterval(info_.sideTilts, *below, *above);
      // Goes on from the start of the tested interval, not from the end of the gap, as the same
      // interval may hold another one.
      from = tested[i] + kNudge;
      return true;
    }
  }
  return false;
}

// Drops intervals that don't go on at both neighbours, unless none would be left.
bool KeepConnectedIntervals(Intervals& intervals, const Intervals& before, const Intervals& after) {
  const auto goesOn = [](const double* interval, const Intervals& others) {
    for (size_t j = 0; j < others.size(); j += 2) {
      if (AreConnected(interval, &others[j])) return true;
    }
    return false;
  };
  Intervals kept;
  for (size_t i = 0; i < intervals.size(); i += 2) {
    if (!goesOn(&intervals[i], before) || !goesOn(&intervals[i], after)) continue;
    kept.insert(kept.end(), {intervals[i], intervals[i + 1]});
  }
  // True means that there are fewer intervals than before. FilterSideTiltIntervals relies on that
  // to come to an end.
  if (kept.empty() || kept.size() == intervals.size()) return false;
  intervals = std::move(kept);
  return true;
}

void FilterSideTiltIntervals(const std::vector<Stop>& stops) {
  if (stops.size() < 2) return;
  const auto filter = [&](size_t i) {
    // The first and the last stop have one neighbour, which then stands for both.
    const Intervals& before = stops[i == 0 ? 1 : i - 1].info->sideTilts;
    const Intervals& after = stops[i + 1 == stops.size() ? i - 1 : i + 1].info->sideTilts;
    return KeepConnectedIntervals(stops[i].info->sideTilts, before, after);
  };
  // Dropping an interval can cut off the one beside it, so sweeps in both directions are repeated
  // until nothing changes.
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    for (size_t i = 1; i + 1 < stops.size(); ++i) hasChanged |= filter(i);
    for (size_t i = stops.size() - 1; i-- > 1;) hasChanged |= filter(i);
    hasChanged |= filter(0);
    hasChanged |= filter(stops.size() - 1);
  }
}

void ReduceByLeadTilt(const krNewTilter& tilter, const std::vector<Stop>& stops) {
  const collMap::krVirtualRotator& frame = tilter.GetFrame();
  std::vector<Stop> taking;
  for (const Stop& stop : stops) {
    if (stop.TakesLeadTilt()) taking.push_back(stop);
  }
  // All ranges must exist before the first is compared with its neighbour's.
  for (const Stop& stop : taking) SideTilts(frame, *stop.info).InitRange();
  // Ranges are handed on to the next sample, whatever lies between.
  std::vector<Stop> ranged;
  for (const Stop& stop : stops) {
    if (stop.info->mapComputed && stop.info->leadTiltGiven) ranged.push_back(stop);
  }
  // One pass forwards and one backwards, so that a gap can make itself felt on both sides of where
  // it was found.
  for (size_t i = 1; i < ranged.size(); ++i) {
    SideTilts(frame, *ranged[i].info).ConstrainByNeighbour(ranged[i - 1].info->sideTilts);
  }
  for (size_t i = ranged.size(); i-- > 1;) {
    SideTilts(frame, *ranged[i - 1].info).ConstrainByNeighbour(ranged[i].info->sideTilts);
  }
  FilterSideTiltIntervals(ranged);

  for (const Stop& stop : taking) {
    if (stop.info->extended) continue;
    const Intervals& intervals = stop.info->sideTilts;
    const SideTilts tilts(frame, *stop.info);
    std::optional<double> side;
    if (!intervals.empty()) {
      // Aims at the maximum side tilt, brought into the range as a whole, which may still hit a
      // gap. With -60 to -5 and 12 to 60 and an aim of 5, 12 is chosen, being 7 away instead of
      // 10. At equal distances the lower one is taken.
      side = std::max(intervals.front(), std::min(tilter.GetParams().maxSideTiltAngle, intervals.back()));
      if (!tilts.IsFree(*side)) {
        const auto above = tilts.FindFreeAbove(*side), below = tilts.FindFreeBelow(*side);
        side = above && (!below || *above - *side < *side - *below) ? above : below;
      }
    }
    stop.info->sideTiltSet = side.has_value();
    stop.info->sideTiltFailed = !side;
    stop.info->hasTarget = false;  // an earlier one may have turned out to collide
    if (side) stop.SetTarget(tilts.GetAngles(*side));
  }
}

// Extended positions follow their neighbours as far as they are free.
void ExtendTargetsToExtensions(const krNewTilter& tilter, const std::vector<Stop>& stops) {
  const auto isSource = [](const Stop& stop) {
    return stop.info->hasTarget && (stop.info->leadTiltGiven || stop.info->hasCurrentDirection);
  };
  const auto follow = [](const Stop& stop, krAnglePair& running) {
    if (!stop.info->extended) {
      // Targets filled in by an earlier call are passed over, because FillTargets makes them anew.
      if (stop.info->hasTarget && !stop.info->targetFilled) running = stop.info->target;
      return;
    }
    stop.info->hasTarget = !stop.info->rawMap.IsEmpty();
    if (!stop.info->hasTarget) return;
    // The direction found is handed on, so the next extended position starts from it. One with an
    // empty map hands on what it got and is left to FillTargets.
    running = FindNearestDirection(stop.info->rawMap, running);
    stop.SetTarget(running);
  };
  const auto first = std::find_if(stops.begin(), stops.end(), isSource);
  krAnglePair running = first != stops.end()
                            ? first->info->target
                            : AnglesFromDirection(tilter.GetFrame(), stops.front().position->GetToolDir());
  // Walks from the first source to both ends, with a running direction for each walk. Without a
  // source it starts at the front with the tool's own direction, so the cut mustn't be empty.
  const auto start = first != stops.end() ? first : stops.begin();
  krAnglePair back = running;
  for (auto stop = start; stop != stops.begin();) follow(*--stop, back);
  for (auto stop = start; stop != stops.end(); ++stop) follow(*stop, running);
}

// What a position takes over from others keeps its own lead.
krAnglePair KeepLead(const krNewTilter& tilter, const krPositionTiltInfo& info, const krAnglePair& angles) {
  if (!info.leadTiltGiven) return angles;
  const Point direction = DirectionFromAngles(tilter.GetFrame(), angles);
  // Spares angles that fit already the way through lead and side and back.
  if (info.GetLead(direction) == info.workingLead) return angles;
  krAnglePair kept =
      AnglesFromDirection(tilter.GetFrame(), info.GetDirection(info.workingLead, info.GetSide(direction)));
  // The axis limits go before the lead, which may change a little here.
  kept.y = std::clamp(kept.y, tilter.GetParams().minAxisAngle, tilter.GetParams().maxAxisAngle);
  return kept;
}

void FillTargets(const krNewTilter& tilter, const std::vector<Stop>& stops) {
  std::vector<size_t> given;
  for (size_t i = 0; i < stops.size(); ++i) {
    krPositionTiltInfo& info = *stops[i].info;
    // Otherwise targets interpolated earlier would count as given and hold the new ones back.
    if (info.targetFilled) info.hasTarget = info.targetFilled = false;
    if (info.hasTarget) given.push_back(i);
  }
  if (given.empty()) return;
  // Where a sample had to give up its lead, so do the positions beside it. Targets would jump there, and
  // leave it a window that reaches far to the other side, too.
  const auto getGivenUp = [](const Stop& stop) { return stop.info->workingLead - stop.info->prescribedLead; };
  const auto fill = [&](size_t i, const krAnglePair& angles, double givenUp) {
    krPositionTiltInfo& info = *stops[i].info;
    // Comes before KeepLead, which reads the working lead. With a prescribed lead of 10 and 6
    // given up beside it, the position works at 16.
    if (!info.mapComputed) info.workingLead = info.prescribedLead + givenUp;
    stops[i].SetTarget(KeepLead(tilter, info, angles));
    // Only after SetTarget, which clears this flag.
    info.targetFilled = true;
  };
  const Stop &front = stops[given.front()], &back = stops[given.back()];
  for (size_t i = 0; i < given.front(); ++i) fill(i, front.info->target, getGivenUp(front));
  for (size_t j = 1; j < given.size(); ++j) {
    const Stop& next = stops[given[j]];
    for (size_t i = given[j - 1] + 1; i < given[j]; ++i) {
      // The position before is already filled, so the share is that of the remaining span. Between
      // angles 0 at height 0 and 40 at height 10, height 2.5 gets 10, and height 5 a third of the
      // remaining 30, thus 20. Where KeepLead has changed an angle, the next one goes on from
      // there.
      const Stop& last = stops[i - 1];
      const double span = next.position->GetHeight() - last.position->GetHeight();
      const double share =
          span > 0 ? (stops[i].position->GetHeight() - last.position->GetHeight()) / span : 0;
      krAnglePair turn = next.info->target - last.info->target;
      // Takes the short way round: from 170 to -170 degrees it turns by 20, not by -340.
      turn.x = mathdef::NormalizeAngleSigned(turn.x);
      krAnglePair angles = last.info->target + turn * share;
      angles.x = mathdef::NormalizeAngleSigned(angles.x);
      fill(i, angles, std::lerp(getGivenUp(last), getGivenUp(next), share));
    }
  }
  for (size_t i = given.back() + 1; i < stops.size(); ++i) fill(i, back.info->target, getGivenUp(back));
}

}  // namespace

// The heights of the positions must be set, as the targets in between are spaced by them.
void ReduceMaps(const krNewTilter& tilter, krCut& cut, krPositionTiltInfos& infos) {
  std::vector<Stop> stops;
  for (const auto& position : cut) stops.push_back({position.get(), &infos[position]});
  if (stops.empty()) return;
  ReduceByLeadTilt(tilter, stops);
  for (const Stop& stop : stops) {
    // Done before the extensions, for which these targets are sources. With an empty map the
    // target is withdrawn and later filled in from the neighbours.
    if (!stop.info->mapComputed || !stop.info->hasCurrentDirection) continue;
    stop.info->hasTarget = !stop.info->rawMap.IsEmpty();
    if (stop.info->hasTarget) {
      stop.SetTarget(FindNearestDirection(stop.info->rawMap, stop.info->current));
    }
  }
  ExtendTargetsToExtensions(tilter, stops);
  FillTargets(tilter, stops);
}

}  // namespace RotConfSpace
