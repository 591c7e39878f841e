/*
 * Prepares the channels of a layer for slices that follow one guide. Prepare measures the angular
 * span of each area and stores functions in it: one trims a slice to the cover range and to what
 * lies between the walls, the other, with a flare, gives an offset near the walls. RotatePatterns
 * replaces the outer slices by turned copies of a guide slice; it reads the span, so Prepare has
 * to come first. Removed stretches pass between the helpers as a sorted list of t bounds in pairs.
 */
#include "toolpathstrategies/multiblade/roughing/krhubshiftpatterncreator.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <set>

#include "cadcam/intersect/krparameterintervals.h"
#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "mathdef/krangles.h"
#include "mathdef/krsegmentmap1d.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareagroup.h"
#include "toolpathstrategies/multiblade/roughing/krroughareaslicecreator.h"

namespace RotConfSpace {
namespace {

namespace intervals = cadcam::krContourArcFitterInternal;
constexpr double kEverywhere = intervals::kIntervalLimit;

// Finds the widest angle between an area's first and last slice.
struct SpanFinder : krForEachDirRoughingAreaGroup {
  void ProcessRow(double t, Row& row) override {
    const auto isPresent = [t](const krSliceIterator& slice) { return slice.IsAt(t); };
    const auto first = std::find_if(row.begin(), row.end(), isPresent);
    const auto last = std::find_if(row.rbegin(), row.rend(), isPresent);
    if (first == row.end()) return;
    span = std::max(span, krToolPositionCreator::GetWidth(first->GetPosition(), last->GetPosition()));
  }
  double span = 0;
};

// Adds the angles of a slice by t, times the sign.
void AddAngles(const krSlice& slice, double reference, double sign, uint64_t tag,
               mathdef::krSegmentMap1d& map) {
  for (const auto& cut : slice) {
    double previousT = 0, previous = reference;
    bool isFirst = true;
    const auto add = [&](const krToolPosition& position) {
      const double t = position.GetT();
      // Each angle is taken nearest to the one before it, so a slice that passes a full turn
      // doesn't jump. The first is taken nearest to the reference, which puts wall and slice on
      // the same turn.
      const double angle = mathdef::WrapToNearest(previous, position.GetAngleAroundPart(), 2 * mathdef::kPi);
      if (!isFirst && t != previousT) {
        const double slope = sign * (angle - previous) / (t - previousT);
        if (previousT < t) {
          map.InsertSegment({previousT, sign * previous, t, sign * angle, slope, tag});
        } else {
          map.InsertSegment({t, sign * angle, previousT, sign * previous, slope, tag});
        }
      }
      isFirst = false;
      previousT = t;
      previous = angle;
    };
    for (const auto& position : *cut) {
      add(*position);
      // A reservoir holds positions that came after its owner, so they are added here to follow
      // the full course.
      if (!position->GetReservoir()) continue;
      for (const auto& taken : *position->GetReservoir()) add(*taken);
    }
  }
}

// Where the slice runs on or beyond a wall: with sign 1 the first one, with -1 the last.
void AddBeyondWall(const krSlice& slice, const krSlice& wall, double sign, std::vector<double>& removed) {
  const auto cut = std::find_if(wall.begin(), wall.end(), [](const auto& c) { return !c->empty(); });
  if (cut == wall.end()) return;
  constexpr uint64_t kWall = 0, kSlice = 1;
  const double reference = (*cut)->front()->GetAngleAroundPart();
  mathdef::krSegmentMap1d map;
  // With sign -1 a last wall at 2.0 and a slice at 2.1 become -2.0 and -2.1, the same order as a
  // first wall at 1.0 and a slice at 0.9.
  AddAngles(wall, reference, sign, kWall, map);
  AddAngles(slice, reference, sign, kSlice, map);
  for (const auto& [end, piece] : map.GetPieces()) {
    if (piece.tag == kWall) intervals::AddInterval(removed, piece.x0, piece.x1);
  }
}

// Bounds pair up, so an odd index for the next bound means that t lies inside an interval. With
// bounds 2 and 5, t = 3 is removed, while 2, 5 and 6 are kept.
bool IsRemoved(double t, const std::vector<double>& removed) {
  const auto next = std::lower_bound(removed.begin(), removed.end(), t);
  return next != removed.end() && *next != t && (next - removed.begin()) % 2 == 1;
}

// What is left of the cut goes to the slice.
void TrimCut(const krCut& cut, const std::vector<double>& removed, krSlice& result) {
  double lowest, highest;
  if (!cut.GetExtremeTs(lowest, highest)) return;
  const auto copy = cut.Clone();
  for (const double t : removed) {
    // A position at each bound inside the cut lets what is kept reach right up to it.
    if (lowest < t && t < highest) copy->AddInterpolatedPointByT(t);
  }
  bool isInside = false;
  for (const auto& position : *copy) {
    const bool wasInside = std::exchange(isInside, !IsRemoved(position->GetT(), removed));
    if (!isInside) continue;
    if (!wasInside) result.push_back(std::make_shared<krCut>(false, false));
    result.back()->push_back(position);
  }
}

void Turn(krSlice& slice, double angle, const krToolPositionCreator& creator) {
  const auto turn = [&](krToolPosition& position) {
    position.SetAngleAroundPart(position.GetAngleAroundPart() + angle);
    creator.UpdateSphereCenter(position, false, true, true);
  };
  for (const auto& cut : slice) {
    for (const auto& position : *cut) {
      turn(*position);
      // Positions in reservoirs still belong to the cut's shape, so they turn with it.
      if (!position->GetReservoir()) continue;
      for (const auto& taken : *position->GetReservoir()) turn(*taken);
    }
  }
}

krToolPosition::Point GetCenter(const krToolPosition& position, const krToolPositionCreator& creator) {
  krToolPosition copy = position;
  creator.UpdateSphereCenter(copy, false, true, true);
  return copy.GetSphereCenter();
}

void AddWall(const krSlice& wall, const krToolPositionCreator& creator,
             cadcam::kr3dDistCalcPolyLineOpt& distance) {
  for (const auto& cut : wall) {
    cadcam::kr3dPolyLine<double> line;
    for (const auto& position : *cut) line.AddPoint(GetCenter(*position, creator));
    distance.AddPolyLine(line);
  }
}

}  // namespace

krHubShiftPatternCreator::krHubShiftPatternCreator(const misc::krAutoPointer<krToolPositionCreator>& creator,
                                                   const kr5axParams& params)
    : creator_(creator) {
  guideV_ = research::kGuideCurveParam.Get(params);
  cover_ = {research::kCoverMinV.Get(params),     research::kCoverMaxV.Get(params),
            research::kCoverMinVMinU.Get(params), research::kCoverMinVMaxU.Get(params),
            research::kCoverMaxVMinU.Get(params), research::kCoverMaxVMaxU.Get(params)};
  flare_ = {research::kFlareDistance.Get(params), research::kFlareOffset.Get(params)};
  // Without an offset the radius in Prepare would be divided by 0, so the flare is switched off.
  if (std::abs(flare_.offset) <= 1e-12) flare_.distance = 0;
}

void krHubShiftPatternCreator::Prepare(krImpellerLayer& layer) const {
  const auto distance = std::make_shared<cadcam::kr3dDistCalcPolyLineOpt>();
  const bool hasFlare = std::abs(flare_.distance) > 1e-12;
  const auto getFlare = [distance, creator = creator_, flare = flare_](const krToolPosition& position) {
    const double missing = flare.distance - distance->Calculate(GetCenter(position, *creator)).distance;
    if (!(missing > 0)) return 0.0;
    // An arc that leaves the layer smoothly and reaches the offset at the wall.
    const double radius =
        (flare.offset * flare.offset + flare.distance * flare.distance) / (2 * flare.offset);
    // For distance 4 and offset 1 the radius is 8.5. At the wall 4 is missing, which gives 8.5 -
    // 7.5 = 1; at a distance of 2 it is about 0.24. A negative offset makes the radius negative,
    // and copysign keeps the result on that side.
    return radius - std::copysign(std::sqrt(std::max(0.0, radius * radius - missing * missing)), radius);
  };
  for (const auto& channel : layer.GetRoughAreas()) {
    for (const auto& area : {channel->first, channel->second}) {
      if (!area) continue;
      SpanFinder finder;
      // This walk changes the area: it evens out the ts and takes out positions without a
      // neighbour.
      finder.Do(*area);
      area->angularSpan = finder.span;
      if (area->empty()) continue;
      const auto first = area->begin()->second, last = area->rbegin()->second;
      // Holding first and last keeps these walls for trimming even after RotatePatterns has put
      // other slices in their places.
      area->sliceFunction = [cover = cover_, first, last](const std::shared_ptr<krSlice>& slice, double v) {
        return TrimSlice(*slice, v, cover, *first, *last);
      };
      if (!hasFlare) continue;
      AddWall(*first, *creator_, *distance);
      AddWall(*last, *creator_, *distance);
      area->positionFunction = getFlare;
    }
  }
  // One distance object serves all channels and is set up once the last wall is in, so the stored
  // functions are to be called only after that.
  distance->Init();
}

// Gives a null pointer for v outside the cover, and otherwise a new slice, which may have no cuts
// left.
std::shared_ptr<krSlice> krHubShiftPatternCreator::TrimSlice(const krSlice& slice, double v,
                                                             const Cover& cover, const krSlice& first,
                                                             const krSlice& last) {
  if (!(cover.minV <= v && v <= cover.maxV)) return {};
  const double share = cover.maxV > cover.minV ? (v - cover.minV) / (cover.maxV - cover.minV) : 0;
  std::vector<double> removed;
  double lowest, highest;
  if (slice.GetExtremeTs(lowest, highest)) {
    // The limits shift linearly with v. If the lower one goes from 0 to 0.2, v halfway gives 0.1,
    // and a slice from t 10 to 60 starts at 15. Limits that meet or cross remove everything.
    const double from = std::lerp(lowest, highest, std::lerp(cover.minUAtMinV, cover.minUAtMaxV, share));
    const double to = std::lerp(lowest, highest, std::lerp(cover.maxUAtMinV, cover.maxUAtMaxV, share));
    intervals::AddInterval(removed, -kEverywhere, from < to ? from : kEverywhere);
    if (from < to) intervals::AddInterval(removed, to, kEverywhere);
  }
  AddBeyondWall(slice, first, 1, removed);
  AddBeyondWall(slice, last, -1, removed);

  // The copy keeps what else the slice stores; only its cuts are made anew.
  auto result = std::make_shared<krSlice>(slice);
  result->clear();
  std::set<double> completeEnds;
  for (const auto& cut : slice) {
    if (cut->empty()) continue;
    if (cut->isStartComplete) completeEnds.insert(cut->front()->GetT());
    if (cut->isEndComplete) completeEnds.insert(cut->back()->GetT());
    TrimCut(*cut, removed, *result);
  }
  for (const auto& cut : *result) {
    cut->back()->SetReservoir({});
    // An end counts as complete only at a t where the slice had a complete end, so those made by
    // trimming elsewhere don't. Comparing exactly works because the clones keep their ts.
    cut->isStartComplete = completeEnds.count(cut->front()->GetT()) > 0;
    cut->isEndComplete = completeEnds.count(cut->back()->GetT()) > 0;
  }
  return result;
}

void krHubShiftPatternCreator::RotatePatterns(krImpellerLayer& layer) const {
  const krRoughAreaSliceCreator slices(creator_);
  for (const auto& channel : layer.GetRoughAreas()) {
    for (const auto& area : {channel->first, channel->second}) {
      if (!area || area->size() < 2) continue;  // a single slice has no walls to stand for
      const auto guide = slices.CreateOneSidedSlice(*area, guideV_);
      // With guideV_ 0.3 and a span of 0.5 the copies turn by -0.15 and 0.35, so they lie one span
      // apart and the guide keeps its share of the way. Each needs its own clone, as Turn changes
      // positions in place.
      const auto first = guide->Clone(), last = guide->Clone();
      Turn(*first, -guideV_ * area->angularSpan, *creator_);
      Turn(*last, (1 - guideV_) * area->angularSpan, *creator_);
      area->begin()->second = first;
      area->rbegin()->second = last;
    }
  }
}

}  // namespace RotConfSpace
