/*
 * Tilts the tool sideways along a cut as near to the greatest side tilt as the reports allow. A
 * first pass collects one band sample for each position, and after optional smoothing a second
 * pass writes the values back in the same order.
 */
#include "toolpathstrategies/multiblade/krtiltcuts.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krbandsmoother.h"

namespace RotConfSpace {

void krTiltCuts::operator()(krSlice&, krCut& cut) {
  reports_->CreateCutReports(cut);
  cut.SetHeights();
  krBand band;
  for (const auto& position : cut) {
    const double wanted = position->IsTiltLeft() ? -options_.maxSideTilt : options_.maxSideTilt;
    const double present = position->GetSideTilt();
    // Without any allowed range the present tilt stays, as both limits equal it.
    krBandSample sample{.x = position->GetHeight(), .lower = present, .upper = present, .value = present};
    double smallest = 1e308;
    for (const auto& [low, high] : *position->GetSideTiltReport()) {
      const double tilt = std::clamp(wanted, low, high);
      // On a tie the earlier range stays: wanting 15 between 0 to 10 and 20 to 30 gives 10.
      if (std::abs(tilt - wanted) >= smallest) continue;
      smallest = std::abs(tilt - wanted);
      sample.lower = low;
      sample.upper = high;
      sample.value = tilt;
    }
    band.push_back(sample);
  }
  if (options_.smoothingLength > 0) SmoothBandBothWays(band, options_.smoothingLength);
  auto sample = band.begin();
  for (const auto& position : cut) {
    position->SetSideTilt((sample++)->value);
    positionCreator_->UpdateToolDir(*position);
  }
}

}  // namespace RotConfSpace
