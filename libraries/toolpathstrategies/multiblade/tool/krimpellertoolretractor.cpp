#include "toolpathstrategies/multiblade/tool/krimpellertoolretractor.h"

#include <algorithm>
#include <cmath>

namespace RotConfSpace {

void krImpellerToolRetractor::LiftOff(cc::krStaticPos& position, bool wentDown) const {
  for (const Surface& surface : surfaces_) {
    if (surface.isOnTheWayDown && !wentDown) continue;
    position.point += position.axis * surface.obstacle.GetWayOut(position, position.axis);
  }
}

// Onto the layer again after each step, as that bends. What can't be passed that way is left to the way up.
// Where the tool only grazed a wall that it stands along, that way would be long.
void krImpellerToolRetractor::StepAside(const krBullNoseDropper& dropper, bool toLargerAngles,
                                        cc::krStaticPos& position) const {
  constexpr int kMostSteps = 3;
  constexpr double kFarthest = 0.25;  // of the tool's radius: else it would go round the ends of blades
  constexpr double kGap = 0.25;
  const auto around = space_.GetRotationAxis().Cross(position.point - space_.GetOrigin());
  const auto level = around - position.axis * around.Dot(position.axis);
  if (level.SquaredLength() == 0) return;
  const auto aside = level.Normalized() * (toLargerAngles ? 1 : -1);
  cc::krStaticPos moved = position;
  for (int step = 0; step < kMostSteps; ++step) {
    double way = 0;
    for (const Surface& surface : surfaces_) {
      if (surface.isOnTheWayDown) way = std::max(way, surface.obstacle.GetWayOut(moved, aside));
    }
    if (way == 0) break;
    moved.point += aside * (way + kGap * tolerance_);
    if (Distance(moved.point, position.point) > kFarthest * (bullMajor_ + bullMinor_)) return;
    dropper.Drop(moved);
  }
  if (moved.point == position.point) return;
  const auto isInTheWay = [&](const krToolObstacle& obstacle) {
    return obstacle.GetWayOut(moved, moved.axis) > 0;
  };
  if (std::ranges::none_of(bodies_, isInTheWay)) position = moved;
}

void krImpellerToolRetractor::LiftOff(cc::krStaticPos& position) {
  LiftOff(position, !bodies_.empty());  // on the hub's layer there are only tools that were lowered
}

krImpellerToolRetractor::Dropper krImpellerToolRetractor::GetDropper(double level) {
  const std::lock_guard lock(mutex_);
  Dropper& dropper = droppers_[level];
  if (!dropper) {
    const krContourCreator::Contours contours =
        contourCreator_->CreateContour(std::lerp(layer_.GetHubOffset(), layer_.upperHubOffset, level),
                                       std::lerp(layer_.GetShroudOffset(), layer_.upperShroudOffset, level),
                                       std::lerp(layer_.GetBlendValue(), layer_.upperBlendValue, level));
    dropper = misc::MakeAutoPointer<krBullNoseDropper>(space_, contours.layer, 2 * (bullMajor_ + bullMinor_),
                                                       bullMinor_, tolerance_);
  }
  return dropper;
}

// The tool's ball stands on the layer already: what a flat tip would only meet far below lies beyond an end
// of the hub that it leans over.
void krImpellerToolRetractor::PutDown(const krBullNoseDropper& dropper, cc::krStaticPos& position) const {
  cc::krStaticPos lowered = position;
  dropper.Drop(lowered);
  const double depth = position.axis.Dot(position.point - lowered.point);
  if (depth <= 2 * (bullMajor_ + bullMinor_)) position = lowered;
}

void krImpellerToolRetractor::Retract(double level, cc::krStaticPos& position) {
  if (!contourCreator_) return LiftOff(position);
  PutDown(*GetDropper(level), position);
  LiftOff(position, true);
}

void krImpellerToolRetractor::RetractAside(double level, bool toLargerAngles, cc::krStaticPos& position) {
  if (!contourCreator_) return LiftOff(position);
  const Dropper dropper = GetDropper(level);
  PutDown(*dropper, position);
  StepAside(*dropper, toLargerAngles, position);
  LiftOff(position, true);
}

}  // namespace RotConfSpace
