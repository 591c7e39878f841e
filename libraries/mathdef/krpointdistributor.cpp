#include "mathdef/krpointdistributor.h"

#include <algorithm>

#include "misc/krexception.h"

namespace cadcam {
namespace {

using Spacing = krPointDistributor::Spacing;

constexpr size_t kMostPoints = 10'000'000;

double Interpolate(const Spacing& a, const Spacing& b, double x) {
  return a.distance + (b.distance - a.distance) * (x - a.position) / (b.position - a.position);
}

[[noreturn]] void Refuse(const wchar_t* reason) {
  throw misc::krException(0,
                          misc::krstring(L"cadcam::krPointDistributor::DistributePointsInternal: ") + reason);
}

// The next value after x. The sample i is the last one at or before x, or the first of all.
double GetNext(std::span<const Spacing> spacing, size_t i, double x) {
  const bool isInside = i + 1 < spacing.size() && spacing[i].position < x;
  double next = x + (isInside ? Interpolate(spacing[i], spacing[i + 1], x) : spacing[i].distance);
  // No place on the way may ask for a shorter step than the one that leads past it.
  for (size_t k = i + 1; k < spacing.size(); ++k) {
    const Spacing &a = spacing[k - 1], &b = spacing[k];
    if (next <= a.position || a.distance <= a.position - x) break;
    if (b.distance > b.position - x) {
      next = std::min(next, x + b.distance);
      continue;
    }
    const double width = b.position - a.position;
    next = std::min(next, (width * x + b.position * a.distance - b.distance * a.position) /
                              (width - b.distance + a.distance));
    break;
  }
  return next;
}

// Ends early with so many values.
std::vector<double> Distribute(double start, double end, std::span<const Spacing> spacing, double scale,
                               size_t enough) {
  if (spacing.empty()) Refuse(L"dists can't be empty");
  std::vector<double> values = {start};
  // The last sample at or before each value, or the first of all. Long series are asked for many short ways.
  const auto behind = std::ranges::upper_bound(spacing, start, {}, &Spacing::position);
  size_t i = static_cast<size_t>(std::max<std::ptrdiff_t>(1, behind - spacing.begin())) - 1;
  for (double x = start; x < end && values.size() < enough;) {
    while (i + 1 < spacing.size() && spacing[i + 1].position <= x) ++i;
    const double next = x + (GetNext(spacing, i, x) - x) * scale;
    if (!(next > x)) Refuse(L"Distances must be positive");
    if (values.size() == kMostPoints) Refuse(L"Distances are too small");
    values.push_back(x = next);
  }
  return values;
}

}  // namespace

std::vector<double> krPointDistributor::DistributePointsInternal(double start, double end,
                                                                 std::span<const Spacing> spacing,
                                                                 double scale) {
  return Distribute(start, end, spacing, scale, kMostPoints + 1);
}

std::vector<double> krPointDistributor::DistributePointsScaled(double start, double end,
                                                               std::span<const Spacing> spacing,
                                                               double scale) {
  std::vector<double> best = DistributePointsInternal(start, end, spacing);
  if (best.size() > 2) {
    double lower = 0, upper = 1;
    if (scale < 1) best = DistributePointsInternal(start, end, spacing, upper = scale);
    const size_t last = best.size() - 1;
    std::vector<double> beyond = best;
    for (int step = 0; step < 20; ++step) {
      const double middle = (lower + upper) / 2;
      std::vector<double> values = Distribute(start, end, spacing, middle, last + 1);
      if (values.size() > last && values[last] <= end) {
        best = std::move(values);
        lower = middle;
      } else {
        beyond = std::move(values);
        upper = middle;
      }
    }
    // Where the spacing jumps up, no scale may lead to the end: a step that begins beyond the jump is much
    // longer than one that begins just before it. A last step that is cut short is right then, a stretched
    // one isn't.
    if (end - best[last] > 0.01 * (best[last] - best[last - 1])) best = std::move(beyond);
  }
  best.back() = end;
  return best;
}

std::vector<double> krPointDistributor::DistributePointsWithFixed(double start, double end,
                                                                  std::span<const Spacing> spacing,
                                                                  std::span<const double> fixed,
                                                                  double scale) {
  if (fixed.empty()) return DistributePointsScaled(start, end, spacing, scale);
  std::vector<double> all;
  const auto add = [&](double from, double to) {
    const std::vector<double> piece = DistributePointsScaled(from, to, spacing, scale);
    all.insert(all.end(), piece.begin() + !all.empty(), piece.end());
  };
  if (fixed.front() > start) add(start, fixed.front());
  for (size_t i = 1; i < fixed.size(); ++i) add(fixed[i - 1], fixed[i]);
  if (end > fixed.back()) add(fixed.back(), end);
  return all;
}

}  // namespace cadcam
