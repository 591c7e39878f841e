/*
 * Measures the way of a cut around a position, from a place behind it to one ahead, and stores the
 * part of it across the hub direction as tilt axis. A second pass smooths the axes along the cut
 * and stores them again. Both passes rely on the heights that are set at the start.
 */
#include "toolpathstrategies/multiblade/rails/settiltaround.h"

#include <array>

#include "mathdef/krbandsmoother.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;

constexpr double kMaxDeviation = 0.01;

Point MakePerpendicular(const Point& direction, const Point& hubDir) {
  // Takes out the part along hubDir: (3, 0, 4) with hubDir (0, 0, 1) gives (3, 0, 0), then (1, 0,
  // 0).
  return hubDir.Cross(direction).Cross(hubDir).Normalized();
}

// The next position, round the end of the cut, that stands somewhere else; the end when there is none.
krCut::iterator FindOtherPlace(krCut& cut, krCut::iterator from, const Point& center) {
  for (size_t i = 0; i < cut.size(); ++i) {
    if ((*from)->GetSphereCenter() != center) return from;
    if (++from == cut.end()) from = cut.begin();
  }
  return cut.end();
}

void SetTiltAround(krCut& cut, bool isTiltLeft, double ballRadius) {
  cut.SetHeights();
  std::array<krBand, 3> bands;
  auto behind = cut.begin(), ahead = cut.begin();
  for (const auto& position : cut) {
    const double height = position->GetHeight();
    behind = cut.AdvanceToHeight(behind, height - 2 * ballRadius);
    ahead = FindOtherPlace(cut, cut.AdvanceToHeight(ahead, height + 2 * ballRadius),
                           (*behind)->GetSphereCenter());
    // All places coincide then. This shows at the first position already, so no axis has been
    // changed yet.
    if (ahead == cut.end()) return;
    const Point axis =
        MakePerpendicular((*ahead)->GetSphereCenter() - (*behind)->GetSphereCenter(), position->GetHubDir());
    position->SetTiltAround(axis);
    position->SetTiltLeft(isTiltLeft);
    const double components[] = {axis.x, axis.y, axis.z};
    for (int i = 0; i < 3; ++i) {
      bands[i].push_back(
          {height, components[i] - kMaxDeviation, components[i] + kMaxDeviation, components[i]});
    }
  }
  for (krBand& band : bands) SmoothBandLinear(band, kUnlimitedBandLength, true);
  size_t i = 0;
  for (const auto& position : cut) {
    const Point smooth(bands[0][i].value, bands[1][i].value, bands[2][i].value);
    // Smoothing x, y and z separately can change the length and bring back a part along the hub,
    // so the axis is made perpendicular once more.
    position->SetTiltAround(MakePerpendicular(smooth, position->GetHubDir()));
    ++i;
  }
}

}  // namespace

void DoSetTiltAround(krBlades& blades, double ballRadius) {
  for (const auto& blade : blades) {
    for (const auto& slice : *blade) {
      for (const auto& cut : *slice) SetTiltAround(*cut, slice->IsCounterClockwise(), ballRadius);
    }
  }
}

}  // namespace RotConfSpace
