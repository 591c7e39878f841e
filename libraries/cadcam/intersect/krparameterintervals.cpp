/*
 * Does arithmetic on sorted lists of disjoint intervals and turns linear and quadratic
 * inequalities into such lists. The editing functions walk a list two entries at a time and rely
 * on its ascending order, which they keep. The solvers build half-lines and bounded intervals
 * through AddInterval, with kIntervalLimit as the open end.
 */
#include "cadcam/intersect/krparameterintervals.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krquadraticequation.h"

namespace cadcam::krContourArcFitterInternal {
namespace {

std::vector<double> GetAllOrNothing(bool all) {
  return all ? std::vector{-kIntervalLimit, kIntervalLimit} : std::vector<double>();
}

}  // namespace

void AddInterval(std::vector<double>& set, double low, double high, double tolerance) {
  if (low >= high) return;
  size_t first = 0;
  while (first < set.size() && set[first + 1] + tolerance < low) first += 2;
  size_t last = first;
  while (last < set.size() && set[last] <= high + tolerance) last += 2;
  if (first == last) {
    set.insert(set.begin() + static_cast<std::ptrdiff_t>(first), {low, high});
    return;
  }
  // The new interval reaches those from first up to last, and they become one. Adding [1, 2] to
  // {0, 1, 2, 3, 8, 9} gives first = 0 and last = 4, hence {0, 3, 8, 9}.
  set[first] = std::min(set[first], low);
  set[first + 1] = std::max(set[last - 1], high);
  set.erase(set.begin() + static_cast<std::ptrdiff_t>(first) + 2,
            set.begin() + static_cast<std::ptrdiff_t>(last));
}

void IntersectIntervals(std::vector<double>& set, const std::vector<double>& other, double tolerance) {
  std::vector<double> common;
  // The interval that ends first can't meet anything further on, so its list is the one that
  // advances.
  for (size_t i = 0, j = 0; i < set.size() && j < other.size();) {
    const double low = std::max(set[i], other[j]), high = std::min(set[i + 1], other[j + 1]);
    if (high > low + tolerance) common.insert(common.end(), {low, high});
    (set[i + 1] < other[j + 1] ? i : j) += 2;
  }
  set = std::move(common);
}

void SubtractInterval(std::vector<double>& set, double low, double high, double tolerance) {
  if (low >= high) return;
  for (size_t i = 0; i < set.size(); i += 2) {
    const double start = set[i], end = set[i + 1];
    if (end <= low || high <= start) continue;
    const bool isStartKept = low > start + tolerance, isEndKept = end > high + tolerance;
    const auto at = set.begin() + static_cast<std::ptrdiff_t>(i);
    if (isStartKept && isEndKept) {
      // {0, 10} without [4, 6] becomes {0, 4, 6, 10}. Later intervals start beyond high, so the
      // search can end.
      set.insert(at + 1, {low, high});
      return;
    }
    if (isStartKept) {
      at[1] = low;
    } else if (isEndKept) {
      at[0] = high;
    } else {
      set.erase(at, at + 2);
      // At i = 0 this wraps around, and the loop's += 2 brings it back to 0, where the next
      // interval now lies.
      i -= 2;
    }
  }
}

std::vector<double> SolveLinearInequality(double a, double b) {
  if (std::abs(a) <= 1e-12) return GetAllOrNothing(b >= 0);
  std::vector<double> set;
  AddInterval(set, a > 0 ? -b / a : -kIntervalLimit, a > 0 ? kIntervalLimit : -b / a);
  return set;
}

std::vector<double> SolveSquareInequality(double a, double b, double c) {
  using enum mathdef::krQuadraticSolution;
  mathdef::krQuadraticEquation equation{a, b, c};
  equation.relativeError = 1e-12;
  double low = 0, high = 0;
  std::vector<double> set;
  switch (mathdef::krSolveQuadraticEquation(equation, low, high)) {
    case TwoRoots:
      if (low > high) std::swap(low, high);
      if (a < 0) {
        AddInterval(set, low, high);
      } else {
        AddInterval(set, -kIntervalLimit, low);
        AddInterval(set, high, kIntervalLimit);
      }
      return set;
    case OneRoot:
      // A parabola that only touches zero holds everywhere when it opens upwards. Otherwise just
      // the root would remain, and a set has no intervals of zero length.
      if (std::abs(a) > 1e-12) return GetAllOrNothing(a > 0);
      AddInterval(set, b > 0 ? low : -kIntervalLimit, b > 0 ? kIntervalLimit : low);
      return set;
    case AllNumbers:
      return GetAllOrNothing(true);
    case NoRoot:
    case NoNumber:
      break;
  }
  // Without a root the sign never changes, so the value at t = 0, which is c, decides.
  return GetAllOrNothing(c >= 0);
}

}  // namespace cadcam::krContourArcFitterInternal
