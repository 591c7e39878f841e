// Curves that stay inside a band: smooth or with few corners.
#pragma once

#include <map>
#include <vector>

#include "platform/os/krexport.h"

namespace RotConfSpace {

struct krBandSample {
  double x = 0;
  double lower = 0, upper = 0;  // equal ones pin the curve down
  double value = 0;
  bool isInserted = false;  // put in between or beyond the others for smoothing

  friend bool operator==(const krBandSample&, const krBandSample&) = default;
};
// Ascends in x. Smoothing writes the values only.
using krBand = std::vector<krBandSample>;

inline constexpr double kUnlimitedBandLength = 1e308;

// Parabolas joined without a kink, each as long as it stays in the band, or follows the old values best
// within the greatest length. Only the first (1 - keepFraction) of a parabola is used, then comes the next
// one. The result is mixed into the old values by the blend: 1 replaces them.
KR_EXPORT void SmoothBandParabolic(krBand& band, double keepFraction, double blend, double maxLength);
// The same from both ends. Where one of the results lies closer to the old value it's taken; they go over
// into each other within the length.
KR_EXPORT void SmoothBandBothWays(krBand& band, double length);
// A line with few corners. Where the greatest length ends a piece, it goes as low as it can, or as high.
KR_EXPORT void SmoothBandLinear(krBand& band, double maxLength, bool prefersLower);

// Puts samples in between, so that none are further apart than the spacing. More than 10 million between two
// raise.
KR_EXPORT void DensifyBand(krBand& band, double spacing);
// Repeats the band in a mirror beyond both ends, the factor times as wide and a little longer than the
// length. Pinned ends stay.
KR_EXPORT void PadBandEnds(krBand& band, double length, double factor);
KR_EXPORT void RemoveInsertedSamples(krBand& band);
// The other way round, with negative x. What is done between two of these is done from the end.
KR_EXPORT void MirrorBand(krBand& band);

// Linear between the entries, constant beyond them, 0 without any.
KR_EXPORT double InterpolateMap(const std::map<double, double>& map, double x);

}  // namespace RotConfSpace
