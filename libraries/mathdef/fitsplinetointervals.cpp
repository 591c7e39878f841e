/*
 * Fits a spline into one interval per parameter by a greedy search. IntervalFit merges intervals
 * at equal neighboring parameters into its own lists, but changes the caller's spline in place.
 * First samples are optional; then the parameter with the worst violation gets a sample until none
 * is left outside its interval, and thinning out comes last, as it tests each removal against the
 * finished fit.
 */
#include "mathdef/fitsplinetointervals.h"

#include <algorithm>
#include <ranges>

#include "mathdef/krworstsample.h"

namespace mathdef {
namespace {

using Spline = krExactSpline<double, double>;

constexpr double kTolerance = 1e-9;

class IntervalFit {
 public:
  IntervalFit(Spline& spline, std::span<const double> parameters, std::span<const krValueInterval> intervals)
      : spline_(spline) {
    for (size_t i = 0; i < parameters.size(); ++i) {
      if (parameters_.empty() || parameters_.back() != parameters[i]) {
        parameters_.push_back(parameters[i]);
        intervals_.push_back(intervals[i]);
      }
      Narrow(intervals_.back(), intervals[i]);  // also one that is upside down
    }
  }

  // kBuildKeepSpline overrules the other flags, and kBuildFromNarrowest overrules the first and
  // last sample.
  void AddFirstSamples(uint32_t mode) {
    if (mode & kBuildKeepSpline) return;
    const auto add = [&](size_t i) {
      spline_.Insert(parameters_[i], (intervals_[i].low + intervals_[i].high) / 2);
    };
    if (mode & kBuildFromNarrowest) {
      const auto getWidth = [](const krValueInterval& interval) { return interval.high - interval.low; };
      const double narrowest = std::ranges::min(intervals_ | std::views::transform(getWidth));
      // Of widths that differ by no more than the tolerance the first one wins, so rounding
      // doesn't decide.
      const auto isNarrowest = [&](const krValueInterval& interval) {
        return getWidth(interval) <= narrowest + kTolerance;
      };
      add(std::ranges::find_if(intervals_, isNarrowest) - intervals_.begin());
      return;
    }
    if (mode & kBuildFromFirst) add(0);
    if (mode & kBuildFromLast) add(parameters_.size() - 1);
  }

  void AddSamples() {
    std::vector<bool> taken(parameters_.size());
    // A parameter that has its sample counts as 0 from then on. Each is thus chosen once at most,
    // which bounds the number of rounds by the number of parameters.
    const auto getViolation = [&](size_t i) { return taken[i] ? 0 : GetViolation(i); };
    krWorstSample violations(parameters_.size());
    violations.Update(0, parameters_.size(), getViolation);
    while (violations.GetWorstDeviation() > kTolerance) {
      const size_t worst = violations.GetWorst();
      taken[worst] = true;
      const auto& [low, high] = intervals_[worst];
      // The value lies outside the interval, so its side of the middle tells the nearer end. For
      // the interval from 1 to 3, a value of 0 gives a sample at 1, a value of 5 one at 3.
      const bool isBelow = low + high > 2 * spline_.Eval(parameters_[worst]);
      const auto [from, to] = GetRange(spline_.Insert(parameters_[worst], isBelow ? low : high));
      violations.Update(from, to, getViolation);
      violations.Update(worst, worst + 1, getViolation);  // parameters that don't ascend may lie anywhere
    }
  }

  void RemoveRedundantSamples() {
    // Loops over a copy, because Remove and Insert change the samples. Those that the spline had
    // before the fit may go, too.
    for (const Spline::krSample& sample : std::vector(spline_.GetSamples())) {
      const auto [from, to] = GetRange(spline_.Remove(sample.parameter));
      for (size_t i = from; i < to; ++i) {
        if (GetViolation(i) <= kTolerance) continue;
        spline_.Insert(sample.parameter, sample.value);
        break;
      }
    }
  }

 private:
  static void Narrow(krValueInterval& interval, const krValueInterval& other) {
    interval = {std::max(interval.low, other.low), std::min(interval.high, other.high)};
    // Intervals from 0 to 1 and from 2 to 3 leave low = 2 and high = 1, which becomes the single
    // value 1.5.
    if (interval.low > interval.high) interval.low = interval.high = (interval.low + interval.high) / 2;
  }

  double GetViolation(size_t i) const {
    const double value = spline_.Eval(parameters_[i]);
    return std::max({intervals_[i].low - value, value - intervals_[i].high, 0.0});
  }

  // The numbers of the parameters where the spline has changed.
  std::pair<size_t, size_t> GetRange(const Spline::krInterval& changed) const {
    // The binary searches rely on ascending parameters. The result excludes its second number.
    const auto from = std::ranges::lower_bound(parameters_, changed.low);
    const auto to = std::ranges::upper_bound(parameters_, changed.high);
    return {from - parameters_.begin(), to - parameters_.begin()};
  }

  Spline& spline_;
  std::vector<double> parameters_;
  std::vector<krValueInterval> intervals_;
};

}  // namespace

void FitSplineToIntervals(Spline& spline, std::span<const double> parameters,
                          std::span<const krValueInterval> intervals, uint32_t mode) {
  if (parameters.empty() || parameters.size() != intervals.size()) return;
  IntervalFit fit(spline, parameters, intervals);
  fit.AddFirstSamples(mode);
  fit.AddSamples();
  if (mode & kBuildThinOut) fit.RemoveRedundantSamples();
}

}  // namespace mathdef
