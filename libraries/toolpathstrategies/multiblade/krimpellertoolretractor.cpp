#include "toolpathstrategies/multiblade/krimpellertoolretractor.h"

#include <cmath>

namespace RotConfSpace {

void krImpellerToolRetractor::Retract(double level, cc::krStaticPos& position) {
  if (!contourCreator_) return;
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
}

}  // namespace RotConfSpace
