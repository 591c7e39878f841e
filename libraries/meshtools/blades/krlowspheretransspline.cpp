#include "meshtools/blades/krlowspheretransspline.h"

#include <algorithm>
#include <cmath>

#include "mathdef/fitsplinetointervals.h"

namespace meshtools {
namespace {

using Sample = cadcam::krTPoint2d<double>;

// A smooth curve through the limits, as samples from 0 to 1.
std::vector<Sample> FitLimits(const krLowSphereTransSpline::Limits& limits, bool isPeriodic) {
  KR_ASSERT(limits.size() > 1 && limits.begin()->first == 0 && limits.rbegin()->first == 1);
  std::vector<double> us;
  std::vector<mathdef::krValueInterval> intervals;
  for (const auto& [u, limit] : limits) {
    us.push_back(u);
    intervals.push_back({std::min(limit.first, limit.second), std::max(limit.first, limit.second)});
  }
  mathdef::krExactSpline<double, double> curve(isPeriodic, 0, us.back());
  // The end of a period isn't part of it.
  us.back() = std::min(us.back(), std::nextafter(1.0, 0.0));
  mathdef::FitSplineToIntervals(
      curve, us, intervals,
      mathdef::kBuildFromFirst | mathdef::kBuildFromLast | mathdef::kBuildFromNarrowest);

  // With all of them the other kind of curve, which doesn't swing out, keeps to this one.
  std::vector<Sample> samples;
  for (const double u : us) samples.push_back({u, curve.Eval(u)});
  samples.back() = {1, curve.Eval(1)};
  return samples;
}

}  // namespace

krLowSphereTransSpline::krLowSphereTransSpline(const Pointer& base, const Limits& limits)
    : krTransformedSpline(base), limits_(limits), limit_(FitLimits(limits, base->IsUPeriodic())) {}

bool krLowSphereTransSpline::IsEvaluationValid(double u, double v) const {
  return IsWithinUnit(u) && v >= 0 && v <= 1;
}

double krLowSphereTransSpline::GetLimit(double u) const {
  return std::clamp(limit_.Evaluate(u), 0.0, 1.0);
}

void krLowSphereTransSpline::Evaluate(double u, double v, uint32_t wanted, krSplinePlace& place) const {
  KR_ASSERT(IsEvaluationValid(u, v), misc::ToString(u) + L"_" + misc::ToString(v));
  const double limit = GetLimit(u);
  base_->Evaluate(u, (1 - limit) * v + limit, wanted, place);
}

}  // namespace meshtools
