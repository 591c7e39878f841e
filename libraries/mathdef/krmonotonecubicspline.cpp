/*
 * Puts one cubic piece between neighbouring samples and evaluates it. The constructor takes a
 * slope per sample from GetSlopes and stores each interval's coefficients in the record of its
 * right end. Evaluate then only has to find the first record at or beyond x, which relies on the
 * samples ascending.
 */
#include "mathdef/krmonotonecubicspline.h"

#include <algorithm>
#include <cmath>

#include "misc/krexception.h"

namespace mathdef {
namespace {

using Sample = cadcam::krTPoint2d<double>;

// Starts with the mean of the slopes on both sides, then makes both ends of an interval gentler where the
// cubic between them would swing out.
std::vector<double> GetSlopes(const std::vector<Sample>& samples) {
  const size_t count = samples.size();
  std::vector<double> chords, means;
  for (size_t i = 1; i < count; ++i) {
    chords.push_back((samples[i].y - samples[i - 1].y) / (samples[i].x - samples[i - 1].x));
  }
  // At either end both indices name the same chord, so two samples give a straight line.
  for (size_t i = 0; i < count; ++i) {
    means.push_back((chords[i == 0 ? 0 : i - 1] + chords[std::min(i, count - 2)]) / 2);
  }
  std::vector<double> slopes = means;
  const auto limit = [&](size_t i, double slope) {
    // Only ever lowers a slope, so a smaller one or a 0 that the neighbouring interval has set
    // survives.
    if (std::abs(slope) < std::abs(slopes[i])) slopes[i] = slope;
  };
  for (size_t i = 2; i < count; ++i) {
    const double chord = chords[i - 1];
    if (chord == 0) {
      slopes[i - 1] = slopes[i] = 0;
      continue;
    }
    const double start = means[i - 1] / chord, end = means[i] / chord;
    const double steepness = start * start + end * end;
    if (start < 0 || end < 0) {
      slopes[i - 1] = 0;
    } else if (steepness > 9) {
      // With chord 1 and means 1 and 5 the steepness is 26 and the factor 3 / 5.1 = 0.59, which
      // limits the slopes to 0.59 and 2.94.
      limit(i - 1, 3 / std::sqrt(steepness) * means[i - 1]);
      limit(i, 3 / std::sqrt(steepness) * means[i]);
    }
  }
  return slopes;
}

}  // namespace

krMonotoneCubicSpline::krMonotoneCubicSpline(const std::vector<Sample>& samples) {
  KR_ASSERT(samples.size() > 1);
  const std::vector<double> slopes = GetSlopes(samples);
  records_.push_back({samples[0].x, samples[0].y, slopes[0], 0, 0});
  for (size_t i = 1; i < samples.size(); ++i) {
    const double back = samples[i - 1].x - samples[i].x;
    // For a step from (0, 0) to (1, 1) with slopes 0, back is -1, rest -1 and turn 0. That gives
    // cubic -2 and quadratic -3, and s = -1 leads back to 0.
    const double rest = samples[i - 1].y - samples[i].y - slopes[i] * back, turn = slopes[i - 1] - slopes[i];
    records_.push_back({samples[i].x, samples[i].y, slopes[i],
                        (back * turn - 2 * rest) / (back * back * back),
                        (3 * rest - back * turn) / (back * back)});
  }
}

double krMonotoneCubicSpline::Evaluate(double x) const {
  if (records_.empty()) return 0;
  // The search stops before the last record, so an x beyond all samples still gets a piece.
  const auto found = std::lower_bound(records_.begin(), records_.end() - 1, x,
                                      [](const Record& record, double value) { return record.x < value; });
  const double s = x - found->x;
  return ((found->cubic * s + found->quadratic) * s + found->slope) * s + found->value;
}

}  // namespace mathdef
