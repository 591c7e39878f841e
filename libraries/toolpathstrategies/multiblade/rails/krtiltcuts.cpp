/*
 * Tilts the tool along each cut as close to the negative maximum side tilt as its free intervals
 * allow, then smooths the tilts within these intervals.
 */
#include "toolpathstrategies/multiblade/rails/krtiltcuts.h"

#include "mathdef/krbandsmoother.h"

namespace RotConfSpace {

void krTiltCuts::operator()(krSlice&, krCut& cut) {
  if (options_.progress) options_.progress->CheckAbort();
  reports_->CreateCutReports(cut);
  cut.SetHeights();
  krBand band;
  for (const auto& position : cut) {
    const double present = position->GetSideTilt();
    // Without a free interval both limits equal the present tilt.
    krBandSample sample{.x = position->GetHeight(), .lower = present, .upper = present, .value = present};
    // With a maximum of 0.3 and a free interval from -0.2 to 0.5, the value becomes -0.2.
    if (const auto nearest = position->GetSideTiltReport()->FindNearest(-options_.maxSideTilt)) {
      sample.lower = nearest->low;
      sample.upper = nearest->high;
      sample.value = nearest->tilt;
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
