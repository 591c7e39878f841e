/*
 * Smooths the x, y and z of a cut's hub directions apart from each other, as bands over height
 * that reach the tolerance to both sides, and joins them again position by position.
 */
#include "toolpathstrategies/multiblade/finishing/krsmoothhubnormals.h"

#include <array>

#include "toolpathstrategies/multiblade/finishing/kroffsettedtoolsmoother.h"

namespace RotConfSpace {

void krSmoothHubNormals::operator()(krSlice&, krCut& cut) {
  cut.SetHeights();
  std::array<krBand, 3> bands;
  for (const auto& position : cut) {
    const krToolPosition::Point& direction = position->GetHubDir();
    const double components[] = {direction.x, direction.y, direction.z};
    for (int i = 0; i < 3; ++i) {
      bands[i].push_back(
          {position->GetHeight(), components[i] - tolerance_, components[i] + tolerance_, components[i]});
    }
  }
  for (krBand& band : bands) SmoothBandForthAndBack(band);
  size_t i = 0;
  for (const auto& position : cut) {
    const krToolPosition::Point smooth(bands[0][i].value, bands[1][i].value, bands[2][i].value);
    // Components smoothed apart no longer make a unit vector, hence the normalizing before the
    // tool's direction follows.
    position->SetHubDir(smooth.Normalized());
    creator_->UpdateToolDir(*position);
    ++i;
  }
}

}  // namespace RotConfSpace
