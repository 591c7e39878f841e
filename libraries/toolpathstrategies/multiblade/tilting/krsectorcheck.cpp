/*
 * Decides whether slices tilted in one sector of a wheel can be turned about the part and used in
 * another. Collisions are checked cut by cut with the tilter, against everything or, where the
 * same blades are met again, against only what stands beside them. Places where positions were
 * lost are gathered first, and their freedom is then compared with that after the turn.
 */
#include "toolpathstrategies/multiblade/tilting/krsectorcheck.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <set>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/tilting/krcutchecker.h"

namespace RotConfSpace {
namespace {

constexpr double kSameSector = 0.05;  // as a part of the tolerance

}  // namespace

std::vector<krSectorCheck::krGap> krSectorCheck::FindGaps(const Slices& before, const Slices& after) const {
  // Positions are matched by the exact coordinates of their ball centers, so a center that was
  // moved at all counts as missing.
  const auto getCenter = [](const krToolPosition& position) {
    const krToolPosition::Point& center = position.GetSphereCenter();
    return std::array{center.x, center.y, center.z};
  };
  std::vector<krGap> gaps;
  const auto add = [&](const std::shared_ptr<krToolPosition>& position) {
    gaps.push_back(position->Clone());
  };
  std::set<std::array<double, 3>> kept;
  for (const auto& slice : after) {
    for (const auto& cut : *slice) {
      for (const auto& position : *cut) kept.insert(getCenter(*position));
      // Slices that were put between others had no positions before.
      if (!cut->empty() && !cut->isStartComplete) add(cut->front());
      if (!cut->empty() && !cut->isEndComplete) add(cut->back());
    }
  }
  std::vector<std::shared_ptr<krToolPosition>> missing;
  const auto finishGap = [&] {
    if (missing.empty()) return;
    // A run of missing positions is told by its first, middle and last one: 7 of them give 0, 3
    // and 6. A single one is added three times, which changes no answer.
    for (const size_t i : {size_t{0}, missing.size() / 2, missing.size() - 1}) add(missing[i]);
    missing.clear();
  };
  for (const auto& slice : before) {
    for (const auto& cut : *slice) {
      for (const auto& position : *cut) {
        if (kept.contains(getCenter(*position))) {
          finishGap();
        } else {
          missing.push_back(position);
        }
      }
      // A gap ends with its cut, so runs in two cuts never become one.
      finishGap();
    }
  }
  return gaps;
}

bool krSectorCheck::HasGaps(const std::vector<krGap>& gaps, double turn) const {
  // Maps are made of points, and beside the ball much depends on where these lie.
  if (MeetsLikeSector(turn)) return true;
  constexpr double kSame = 0.1, kSmallest = 0.01;
  // One gap with clearly more freedom after the turn is enough for false; without gaps the answer
  // is true. An area of 0.5 may grow to 0.5 * 1.1 + 0.01 = 0.56.
  return std::ranges::all_of(gaps, [&](const krGap& gap) {
    const auto turned = gap->Clone();
    creator_->TurnAboutPart(*turned, turn);
    const double freedom = GetArea(tilter_.ComputeRawMap(*turned, 0));
    return freedom <= kSmallest ||
           freedom <= GetArea(tilter_.ComputeRawMap(*gap, 0)) * (1 + kSame) + kSmallest;
  });
}

bool krSectorCheck::MeetsSameBlades(double turn) const {
  const int count = params_.sectors.equal;
  // The angle left over, times the size, is a length. With a tolerance of 0.02 and a size of 100,
  // turns may be off by less than 0.001 / 100 = 0.00001 radians.
  return params_.besideBlades && count > 1 &&
         std::abs(turn - RoundToSectors(turn, count)) * params_.impellerSize <
             kSameSector * params_.calcTolerance;
}

bool krSectorCheck::MeetsLikeSector(double turn) const {
  const int count = params_.sectors.whole;
  return count > 1 && std::abs(turn - RoundToSectors(turn, count)) < kLikeSector;
}

bool krSectorCheck::AreFree(const Slices& slices, double turn) const {
  if (!MeetsSameBlades(turn)) return AreFree(slices);
  krNewTilterParams params = params_;
  params.collisionChecker = params.besideBlades;
  params.besideBlades = {};
  // The check holds references only; the temporary tilter lives until this statement ends.
  return krSectorCheck(krNewTilter(params), creator_).AreFree(slices);
}

bool krSectorCheck::AreFree(const Slices& slices) const {
  std::atomic<bool> areFree = true;
  misc::krParallelForEach({.chunkSize = 1}, slices, [&](const auto& slice) {
    // After a failure, slices that haven't begun are skipped.
    if (!areFree) return;
    tilter_.CheckAbort();
    const krCutChecker checker(tilter_);
    for (const auto& cut : *slice) {
      for (const auto& position : *cut) position->keepsDirection = false;
      if (!checker.CheckCutAndSwell(*cut)) areFree = false;
    }
  });
  return areFree;
}

double krSectorCheck::GetRoom(const Slices& slices) const {
  // Stays this large without obstacles or positions, so that any limit is met.
  double room = 1e308;
  if (!params_.obstacles) return room;
  for (const auto& slice : slices) {
    for (const auto& cut : *slice) {
      if (cut->empty()) continue;
      const auto& middle = **std::next(cut->begin(), static_cast<std::ptrdiff_t>(cut->size() / 2));
      const krToolPosition::Point center = tilter_.GetFrame().Rotate(middle.GetSphereCenter());
      for (const krToolPosition::Point& point : *params_.obstacles)
        room = std::min(room, cadcam::Distance(center, point));
    }
  }
  return room;
}

}  // namespace RotConfSpace
