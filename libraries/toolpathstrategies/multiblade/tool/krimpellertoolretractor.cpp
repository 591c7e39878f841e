#include "toolpathstrategies/multiblade/tool/krimpellertoolretractor.h"

#include <cmath>

namespace RotConfSpace {

void krImpellerToolRetractor::LiftOff(cc::krStaticPos& position, bool wentDown) const {
  for (const Surface& surface : surfaces_) {
    if (surface.isOnTheWayDown && !wentDown) continue;
    position.point += position.axis * surface.obstacle.GetWayOut(position, position.axis);
  }
}

void krImpellerToolRetractor::LiftOff(cc::krStaticPos& position) {
  LiftOff(position, false);
}

krImpellerToolRetractor::Dropper krImpellerToolRetractor::GetDropper(double level) {
  const std::lock_guard lock(mutex_);
  if (!dropper_ || level != level_) {
    const krContourCreator::Contours contours =
        contourCreator_->CreateContour(std::lerp(layer_.GetHubOffset(), layer_.upperHubOffset, level),
                                       std::lerp(layer_.GetShroudOffset(), layer_.upperShroudOffset, level),
                                       std::lerp(layer_.GetBlendValue(), layer_.upperBlendValue, level));
    dropper_ = misc::MakeAutoPointer<krBullNoseDropper>(space_, contours.layer, 2 * (bullMajor_ + bullMinor_),
                                                        bullMinor_, tolerance_);
    level_ = level;
  }
  return dropper_;
}

void krImpellerToolRetractor::Retract(double level, cc::krStaticPos& position) {
  if (!contourCreator_) return LiftOff(position);
  GetDropper(level)->Drop(position);
  LiftOff(position, true);
}

}  // namespace RotConfSpace
