/*
 * Sets tool positions onto a layer, or onto a level between it and the one above, and then lifts
 * them along their axis off the added surfaces. Retract is the way in: it drops the tool onto the
 * contour of the level and lifts it after that, or just lifts it where there is no contour
 * creator. Surfaces count from the moment they are added.
 */
#include "toolpathstrategies/multiblade/krimpellertoolretractor.h"

#include <cmath>

namespace RotConfSpace {

void krImpellerToolRetractor::AddSurface(const cc::CollOperation& operation, double clearance,
                                         bool isOnTheWayDown) {
  surfaces_.push_back({operation, cc::krCollOpToolParams::FromOffset(clearance), isOnTheWayDown});
}

void krImpellerToolRetractor::LiftOff(cc::krStaticPos& position, bool wentDown) {
  // Each surface starts from where the one before left the tool, and earlier ones aren't asked
  // again. Surfaces for the way down are skipped if the tool wasn't dropped.
  for (Surface& surface : surfaces_) {
    if (surface.isOnTheWayDown && !wentDown) continue;
    position.point += position.axis * surface.operation.GetRetractDistanceAlongVector(position, position.axis,
                                                                                      surface.offsets);
  }
}

void krImpellerToolRetractor::LiftOff(cc::krStaticPos& position) {
  LiftOff(position, false);
}

void krImpellerToolRetractor::Retract(double level, cc::krStaticPos& position) {
  if (!contourCreator_) return LiftOff(position);
  // The dropper is kept until another level is asked for. Level 0.25 between hub offsets 4 and 8
  // gives a contour at 5.
  if (!dropper_ || level != level_) {
    const krContourCreator::Contours contours =
        contourCreator_->CreateContour(std::lerp(layer_.GetHubOffset(), layer_.upperHubOffset, level),
                                       std::lerp(layer_.GetShroudOffset(), layer_.upperShroudOffset, level),
                                       std::lerp(layer_.GetBlendValue(), layer_.upperBlendValue, level));
    dropper_ = misc::MakeAutoPointer<krBullNoseDropper>(space_, contours.layer, 2 * (bullMajor_ + bullMinor_),
                                                        bullMinor_, tolerance_);
    level_ = level;
  }
  dropper_->Drop(position);
  LiftOff(position, true);
}

}  // namespace RotConfSpace
