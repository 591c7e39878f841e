/*
 * Smooths the two walls of a channel in two walks over the same pairs of positions. The first walk
 * collects each wall's angles by t and the stretches where it touches a blade; both walls are then
 * smoothed as curves, and the second walk moves the positions onto them. isCollecting_ tells
 * ProcessPositionPair which walk is on, so the order of the steps in Do matters.
 */
#include "toolpathstrategies/multiblade/roughing/krroughcutsmoother.h"

#include <algorithm>

#include "mathdef/krangles.h"
#include "mathdef/smoothmap.h"

namespace RotConfSpace {

void krRoughCutSmoother::Do(krDirRoughingArea& area) {
  // Smooth divides by the size; written this way, the test also turns away NaN.
  if (area.empty() || !(size_ > 0)) return;
  isLeadingToTrailing_ = area.begin()->second->IsLeadingToTrailing();
  lowerWall_ = upperWall_ = {};
  isCollecting_ = true;
  krForEachDirRoughingAreaPair::Do(area);
  Smooth(lowerWall_, true);
  Smooth(upperWall_, false);
  isCollecting_ = false;
  krForEachDirRoughingAreaPair::Do(area);
}

void krRoughCutSmoother::ProcessPositionPair(krToolPosition& lower, krToolPosition& upper, bool) {
  if (!isCollecting_) {
    Apply(lower, upper);
    return;
  }
  // Keeps the angles continuous over a full turn: after 6.2, an angle of 0.1 is taken as about
  // 6.38. The upper wall is derived from the lower one by the width, so both stay in the same
  // turn.
  const double angle = mathdef::WrapToNearest(lowerWall_.angle, lower.GetAngleAroundPart(), 2 * mathdef::kPi);
  Collect(lower, angle, lowerWall_);
  Collect(upper, angle + krToolPositionCreator::GetWidth(lower, upper), upperWall_);
}

void krRoughCutSmoother::Collect(const krToolPosition& position, double angle, Wall& wall) const {
  const double t = position.GetT();
  wall.raw.Insert(t, angle);
  // An odd number of entries means that a stretch has started and not ended.
  const bool isInStretch = wall.onSurface.size() % 2 == 1;
  if (position.IsOnSurface() && !isInStretch) wall.onSurface.push_back(t);
  if (!position.IsOnSurface() && isInStretch) wall.onSurface.push_back(wall.t);
  wall.angle = angle;
  wall.t = t;
}

void krRoughCutSmoother::Smooth(Wall& wall, bool isLower) const {
  // A stretch that lasts to the end of the walk is left open towards that side. From leading to
  // trailing t falls, so the end is the low one, and reversing puts the stretches into rising
  // order.
  if (wall.onSurface.size() % 2 == 1) wall.onSurface.push_back(isLeadingToTrailing_ ? -1e308 : 1e308);
  if (isLeadingToTrailing_) std::reverse(wall.onSurface.begin(), wall.onSurface.end());
  for (double& t : wall.onSurface) t /= size_;
  wall.smoothed = wall.raw;
  // Dividing t by the size makes the same curvature round impellers of different size alike.
  wall.smoothed.Scale(1 / size_, 1);
  SmoothMap(wall.smoothed, {.curvature = curvature_, .isLower = isLower, .keptStretches = wall.onSurface});
  wall.smoothed.Scale(size_, 1);
}

void krRoughCutSmoother::Apply(krToolPosition& lower, krToolPosition& upper) const {
  constexpr double kNarrowest = 0.1;  // of the channel's width
  const double rawLower = lowerWall_.raw.Evaluate(lower.GetT());
  const double rawUpper = upperWall_.raw.Evaluate(upper.GetT());
  double newLower = lowerWall_.smoothed.Evaluate(lower.GetT());
  double newUpper = upperWall_.smoothed.Evaluate(upper.GetT());
  const double gap = (rawUpper - rawLower) * kNarrowest;
  // Keeps a tenth of the raw width. Raw walls at 0 and 1 smoothed to 0.48 and 0.52 lack 0.06, so
  // each gives way by 0.03, to 0.45 and 0.55.
  const double missing = std::max(0.0, (gap - (newUpper - newLower)) / 2);
  newLower -= missing;
  newUpper += missing;
  // A wall on a blade can't go back behind its raw angle; the opposite wall then yields to keep
  // the gap.
  if (lower.IsOnSurface() && newLower < rawLower) {
    newLower = rawLower;
    newUpper = std::max(newUpper, rawLower + gap);
  }
  if (upper.IsOnSurface() && rawUpper < newUpper) {
    newUpper = rawUpper;
    newLower = std::min(newLower, rawUpper - gap);
  }
  const auto move = [&](krToolPosition& position, double angle) {
    position.SetAngleAroundPart(
        mathdef::WrapToNearest(position.GetAngleAroundPart(), angle, 2 * mathdef::kPi));
    position.SetReservoir({});
    creator_->UpdateSphereCenter(position, isLeadingToTrailing_);
  };
  move(lower, newLower);
  move(upper, newUpper);
}

}  // namespace RotConfSpace
