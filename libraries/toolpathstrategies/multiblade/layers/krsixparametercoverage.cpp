/*
 * Limits cuts to a region of blade position u and layer position v. The constructor turns the
 * job's parameters into two limits of v with a range of u at each, and GetRange blends these
 * ranges for a given v. IsInside tests a single place, while GetCoveredHeights walks along a cut
 * and lets AddCoveredHeights solve where each segment crosses the region's sides. As u is
 * periodic, ranges may begin below 0, and both tests try several rounds.
 */
#include "toolpathstrategies/multiblade/layers/krsixparametercoverage.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "cadcam/intersect/krparameterintervals.h"
#include "misc/krexception.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/researchswitches.h"

namespace RotConfSpace {
namespace {

namespace intervals = cadcam::krContourArcFitterInternal;
constexpr double kRound = 4;  // u comes back to where it began

double GetU(const kr5axParams& params, const research::Number& place) {
  const double u = place.Get(params);
  // Negated, so that NaN is refused, too.
  if (!(u >= 0 && u <= kRound))
    throw misc::krException(0, misc::krstring(place.name) + L" of an impeller job must lie between 0 and 4");
  return u;
}

}  // namespace

krSixParameterCoverage::krSixParameterCoverage(const kr5axParams& params) {
  using Helper = krImpellerParamsHelper;
  const auto limit = [](double v) { return std::clamp(v, 0.0, 1.0); };
  double first = 0, last = 1;
  if (Helper::IsBlendBetweenHubAndShroud(params)) {
    const krImpellerMachLayerDefParams& layers = Helper::GetImpellerParams(params).GetMachLayerDefParams();
    first = layers.GetBlendStartPercent() * 0.01;
    last = layers.GetBlendEndPercent() * 0.01;
  }
  const bool isFromHub = research::kKeepOldParameterDirection.Get(params);
  if (isFromHub) {
    // v runs the other way here, so the range is mirrored: 0.2 to 0.7 becomes 0.3 to 0.8. The
    // argument 1 - first is worked out before first is overwritten.
    first = 1 - std::exchange(last, 1 - first);
  }
  const double top = limit(research::kStripeTop.Get(params, isFromHub ? 1 : 0));
  const double bottom = limit(research::kStripeBottom.Get(params, isFromHub ? 0 : 1));
  // The narrowest limits win. They may cross: GetRange then jumps from one range to the other at
  // minV_.
  minV_ = std::max({first, isFromHub ? bottom : top, limit(research::kCoverMinV.Get(params))});
  maxV_ = std::min({last, isFromHub ? top : bottom, limit(research::kCoverMaxV.Get(params))});

  atMinV_ = {GetU(params, research::kCoverMinVMinU), GetU(params, research::kCoverMinVMaxU)};
  atMaxV_ = {GetU(params, research::kCoverMaxVMinU), GetU(params, research::kCoverMaxVMaxU)};
  for (Range* range : {&atMinV_, &atMaxV_}) {
    // A range across the seam, such as 3.5 to 0.5, becomes -0.5 to 0.5.
    if (range->low > range->high) range->low -= kRound;
  }
  // The way from one range to the other is the short one.
  const double shift = (atMinV_.low + atMinV_.high - atMaxV_.low - atMaxV_.high) / 2;
  // Middles at 3.5 and 0.5 are 3 apart; moving the upper one to -0.5 leaves 1.
  if (std::abs(shift) > kRound / 2) {
    Range& farther = shift > 0 ? atMinV_ : atMaxV_;
    farther = {farther.low - kRound, farther.high - kRound};
  }
}

krSixParameterCoverage::Range krSixParameterCoverage::GetRange(double v) const {
  const double share =
      maxV_ > minV_ ? std::clamp((v - minV_) / (maxV_ - minV_), 0.0, 1.0) : (v > minV_ ? 1.0 : 0.0);
  return {std::lerp(atMinV_.low, atMaxV_.low, share), std::lerp(atMinV_.high, atMaxV_.high, share)};
}

bool krSixParameterCoverage::IsInside(double u, double v) const {
  const auto [low, high] = GetRange(v);
  // The shift by -4 lets u = 0 meet a range that ends at 4. The one by 8 serves ranges moved
  // twice: -4.1 to -0.2 holds 3.95 only as 3.9 to 7.8.
  for (const double shift : {-kRound, 0.0, kRound, 2 * kRound}) {
    if (low + shift <= u && u <= high + shift) return true;
  }
  return false;
}

std::vector<double> krSixParameterCoverage::GetCoveredHeights(krCut& cut) const {
  cut.SetHeights();
  std::vector<double> heights;
  const krToolPosition* previous = nullptr;
  for (const auto& position : cut) {
    const krToolPosition* from = std::exchange(previous, position.get());
    // A position without u or v drops the segments on both its sides.
    if (from && from->v && position->v && from->GetBladePosition() >= 0 && position->GetBladePosition() >= 0)
      AddCoveredHeights(*from, *position, heights);
  }
  return heights;
}

void krSixParameterCoverage::AddCoveredHeights(const krToolPosition& from, const krToolPosition& to,
                                               std::vector<double>& heights) const {
  const double v0 = *from.v, v1 = *to.v, u0 = from.GetBladePosition();
  const double u1 = u0 + std::remainder(to.GetBladePosition() - u0, kRound);  // the short way
  // Between the places where v passes its limits, the region's sides are straight.
  std::vector<double> shares = {0, 1};
  for (const double limit : {minV_, maxV_}) {
    // Ends on different sides of a limit have different v, so this never divides by 0.
    if ((v0 < limit) != (v1 < limit)) shares.push_back((limit - v0) / (v1 - v0));
  }
  std::sort(shares.begin(), shares.end());
  for (size_t i = 1; i < shares.size(); ++i) {
    const double a = shares[i - 1], length = shares[i] - a;
    if (!(length > 0)) continue;
    // Away from the limits, where the sides may jump.
    const Range near = GetRange(std::lerp(v0, v1, a + 0.25 * length));
    const Range far = GetRange(std::lerp(v0, v1, a + 0.75 * length));
    const double lowSlope = 2 * (far.low - near.low), highSlope = 2 * (far.high - near.high);
    // Leads the sides back to the start of the piece: 1.25 at a quarter and 1.75 at three quarters
    // give a slope of 1 and a start at 1.
    const double low = near.low - 0.25 * lowSlope, high = near.high - 0.25 * highSlope;
    for (int round = -2; round <= 2; ++round) {
      const double u = std::lerp(u0, u1, a) + kRound * round, slope = (u1 - u0) * length;
      std::vector<double> inside = {0, 1};
      // Inside, neither u minus the low side nor the high side minus u is negative. Both are
      // linear, so at most one interval is left, and its two ends describe it.
      intervals::IntersectIntervals(inside, intervals::SolveLinearInequality(slope - lowSlope, u - low));
      intervals::IntersectIntervals(inside, intervals::SolveLinearInequality(highSlope - slope, high - u));
      if (inside.empty()) continue;
      const auto getHeight = [&](double share) {
        return std::lerp(from.GetHeight(), to.GetHeight(), a + share * length);
      };
      intervals::AddInterval(heights, getHeight(inside.front()), getHeight(inside.back()), 1e-9);
    }
  }
}

}  // namespace RotConfSpace
