/*
 * Joins samples by cubic pieces that meet with the same slope. The constructor unwinds the
 * azimuth, so that x runs on without jumps, and then finds the slopes of x and y independently.
 * Reading a value takes only the two samples around it and their slopes.
 */
#include "toolpathstrategies/multiblade/tilting/krmonotoneprofile.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"

namespace {

using Samples = std::vector<krMonotoneProfile::krSample>;

// Steeper slopes than three times the rise between two samples would overshoot them (Fritsch and Carlson).
// The first piece isn't held to that.
std::vector<double> GetMonotoneSlopes(const Samples& samples,
                                      double cadcam::krTPoint2d<double>::* coordinate) {
  const size_t count = samples.size();
  std::vector<double> rises, slopes(count);
  for (size_t i = 1; i < count; ++i) {
    rises.push_back((samples[i].value.*coordinate - samples[i - 1].value.*coordinate) /
                    (samples[i].t - samples[i - 1].t));
  }
  // A single sample keeps the slope zero, so its curve is constant.
  if (rises.empty()) return slopes;
  slopes.front() = rises.front();
  slopes.back() = rises.back();
  for (size_t i = 1; i + 1 < count; ++i) slopes[i] = (rises[i - 1] + rises[i]) / 2;
  for (size_t i = 2; i < count; ++i) {
    const double rise = rises[i - 1];
    // Equal neighbours are joined by a level line, which needs zero slope at both ends.
    if (rise == 0) {
      slopes[i - 1] = slopes[i] = 0;
      continue;
    }
    const double before = slopes[i - 1] / rise, after = slopes[i] / rise;
    if (before < 0 || after < 0) {
      slopes[i - 1] = 0;
    } else if (const double size = std::hypot(before, after); size > 3) {
      // For a rise of 1, slopes of 4 and 3 have size 5 and shrink to 2.4 and 1.8, which is size 3.
      // The piece before stays within its bound, as its end slope only gets flatter.
      slopes[i - 1] *= 3 / size;
      slopes[i] *= 3 / size;
    }
  }
  return slopes;
}

}  // namespace

krMonotoneProfile::krMonotoneProfile(const std::vector<krSample>& samples, double period) {
  // The copies one period before and after give the samples at the seam neighbours on both sides.
  for (int turn = period > 0 ? -1 : 0; turn <= (period > 0 ? 1 : 0); ++turn) {
    for (const krSample& sample : samples) {
      krSample next{sample.t + turn * period, sample.value};
      if (!samples_.empty()) {
        // After 170 degrees, -170 goes on as 190.
        next.value.x = mathdef::WrapToNearest(samples_.back().value.x, next.value.x, 2 * mathdef::kPi);
        // The end of one turn is the start of the next one.
        if (next.t <= samples_.back().t) samples_.pop_back();
      }
      samples_.push_back(next);
    }
  }
  const std::vector<double> x = GetMonotoneSlopes(samples_, &Value::x);
  const std::vector<double> y = GetMonotoneSlopes(samples_, &Value::y);
  for (size_t i = 0; i < x.size(); ++i) slopes_.emplace_back(x[i], y[i]);
}

krMonotoneProfile::Value krMonotoneProfile::GetValue(double t) const {
  const auto found = std::lower_bound(samples_.begin(), samples_.end(), t,
                                      [](const krSample& sample, double at) { return sample.t < at; });
  // Behind the last sample the last piece is continued, with s above 1.
  const auto i = std::min(static_cast<size_t>(found - samples_.begin()), samples_.size() - 1);
  const krSample& end = samples_[i];
  if (i == 0) return end.value + slopes_[0] * (t - end.t);
  const krSample& start = samples_[i - 1];
  const double span = end.t - start.t, s = (t - start.t) / span;
  // At s = 0 this is the start, at s = 1 the end. Halfway it is their mean plus an eighth of the
  // span times the start slope less the end slope.
  return start.value + (end.value - start.value) * (s * s * (3 - 2 * s)) +
         slopes_[i - 1] * (span * s * (1 - s) * (1 - s)) - slopes_[i] * (span * s * s * (1 - s));
}
