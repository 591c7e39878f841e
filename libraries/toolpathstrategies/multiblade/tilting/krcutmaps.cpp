/*
 * Picks the positions of a piece that serve as samples and gives each a map of tool directions,
 * all kept in infos_. ChooseSamples comes first, MakeMaps then fills the maps that aren't computed
 * yet, and MarkEmptyMaps tells whether all can be used. An empty map is first made anew without
 * lead limits for its position alone; WidenLeadLimits changes the slack for all, after which
 * MakeMaps has to run again.
 */
#include "toolpathstrategies/multiblade/tilting/krcutmaps.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <vector>

#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {
namespace {

// How close samples need a wider clearance, as a part of the wheel's size.
constexpr double kCrowdedSamples = 0.01;
constexpr double kExtraClearance = 0.2 * mathdef::kDegToRad;

// What was tried with it may succeed with a wider one.
void ForgetMap(krPositionTiltInfo& info) {
  info.sideTiltSet = info.sideTiltFailed = false;
  // Each hit doubles how far a touched triangle keeps directions off, from 0.5 degrees on: after
  // nine hits it would be 256, which clears the map. A new map has to start from none.
  info.hits.clear();
}

}  // namespace

void krCutMaps::ChooseSamples(krCut& piece) {
  infos_[piece.front()].hasMap = infos_[piece.back()].hasMap = true;
  const double step = options_.sampleStep * tilter_.GetParams().impellerSize;
  double next = step;
  bool isExtended = true;
  for (auto position = piece.begin(); position != piece.end(); ++position) {
    krPositionTiltInfo& info = infos_[*position];
    info.hasMap |= info.keepDirection;
    const double height = (*position)->GetHeight();
    if ((*position)->IsExtended() != isExtended) {
      isExtended = !isExtended;
      // The border is the unextended one of the two positions, so a stretch that isn't extended
      // has samples at both ends.
      const auto border = isExtended && position != piece.begin() ? std::prev(position) : position;
      infos_[*border].hasMap = true;
      next = (*border)->GetHeight() + step;
    } else if (height >= next) {
      info.hasMap = true;
      // Counted from the last mark, not from this height, so that delays don't add up: with a step
      // of 2, a sample at 2.3 leaves the next mark at 4.
      next += step;
    } else if (info.hasMap) {
      next = height + step;
    }
  }
}

bool krCutMaps::MakeMaps(krCut& piece) {
  struct Task {
    const krToolPosition* position;
    krPositionTiltInfo* info;
  };
  // The outer two give each sample a neighbour on both sides.
  std::set<double> heights{-1e308, 1e308};
  std::vector<Task> tasks;
  for (const auto& position : piece) {
    krPositionTiltInfo& info = infos_[position];
    if (!info.hasMap) continue;
    heights.insert(position->GetHeight());
    if (info.mapComputed) continue;
    info.mapComputed = true;
    if (info.keepDirection) {
      info.rawMap = MakePointRegion(AnglesFromDirection(tilter_.GetFrame(), position->GetToolDir()));
    } else {
      tasks.push_back({position.get(), &info});
    }
  }
  const double close = kCrowdedSamples * tilter_.GetParams().impellerSize;
  misc::krParallelForEach({.chunkSize = 1}, tasks, [&](const auto& task) {
    const auto& [position, info] = task;
    const auto at = heights.find(position->GetHeight());
    // With a wheel's size of 100, samples closer than 1 are crowded: one at 10 between 9.5 and 14
    // has a gap of 0.5. Samples of equal height count as one.
    const double gap = std::min(*at - *std::prev(at), *std::next(at) - *at);
    info->clearance = options_.clearance + (gap < close ? kExtraClearance : 0);
    info->rawMap = MakeMap(*position, *info);
  });
  return !tasks.empty();
}

bool krCutMaps::MarkEmptyMaps(const krCut& piece) {
  bool areAllUsable = true;
  for (const auto& position : piece) {
    krPositionTiltInfo& info = infos_[position];
    if (!info.mapComputed || !info.rawMap.IsEmpty() || LeaveLeadLimits(*position, info)) continue;
    info.noFreeDirection = true;
    areAllUsable = false;
  }
  return areAllUsable;
}

void krCutMaps::MakeMapBesideGap(const krToolPosition& position, krPositionTiltInfo& info) const {
  if (info.mapComputed) return;
  info.hasMap = info.mapComputed = true;
  info.clearance = options_.clearance;
  // Mostly nothing is free beyond the limits of the lead, either.
  info.leavesLeadLimits = true;
  info.rawMap = MakeMap(position, info);
  // An empty map without the limits ends the search; otherwise the limits hold again and the map
  // is made within them.
  if (info.rawMap.IsEmpty() || leadSlack_ > 0) return;
  info.leavesLeadLimits = false;
  info.rawMap = MakeMap(position, info);
}

bool krCutMaps::LeaveLeadLimits(const krToolPosition& position, krPositionTiltInfo& info) const {
  if (info.leavesLeadLimits || leadSlack_ > 0) return false;
  info.leavesLeadLimits = true;
  ForgetMap(info);
  info.rawMap = MakeMap(position, info);
  return !info.rawMap.IsEmpty();
}

bool krCutMaps::WidenLeadLimits(const krCut& piece) {
  if (leadSlack_ > 0) return false;
  leadSlack_ = kLeadSlack;
  for (const auto& position : piece) {
    krPositionTiltInfo& info = infos_[position];
    info.mapComputed = false;
    ForgetMap(info);
  }
  return true;
}

}  // namespace RotConfSpace
