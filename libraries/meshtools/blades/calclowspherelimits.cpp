#include <algorithm>
#include <cmath>
#include <limits>

#include "cadcam/offset/offsetopenprofile.h"
#include "meshtools/blades/krlowspheretransspline.h"

namespace meshtools {
namespace {

using Limits = krLowSphereTransSpline::Limits;
using Point = krAbstractSpline::Point;
using RotConfSpace::krContour;

// A ball that touches the surface, and how near it gets to the hub.
class Ball {
 public:
  Ball(const krAbstractSpline& spline, const krLowSphereInput& input, double radius)
      : spline_(spline), input_(input), radius_(radius) {
    const auto offset = cadcam::OffsetOpenProfile(input.hub, -radius, input.tolerance);
    if (offset.size() != 1) {
      throw misc::krException(0, L"meshtools::FindLowestVForRadius: Invalid offset result.");
    }
    profile_ = krContour::FromPolyLine(offset[0]);
  }

  double FindLowestV(double u) const;
  // Whether it also passes below that, as in fillets that are wider than itself.
  bool IsClearBelow(double u, double v) const;
  // Ascending values from 0 to 1 at which the limit is to be calculated, closer where it changes quickly.
  std::vector<double> ChooseUs() const;

 private:
  struct Limit {
    double u, v;
  };

  // Not negative while the ball is clear of the hub.
  double GetRoom(double u, double v) const {
    const krSplinePlace place = spline_.EvaluateNormal(u, v);
    return profile_->GetSignedDistance(input_.space, place.point + place.normal * radius_);
  }
  void AddBetween(const Limit& from, const Limit& to, int halvings, std::vector<double>& us) const;

  const krAbstractSpline& spline_;
  const krLowSphereInput& input_;
  const double radius_;
  misc::krAutoPointer<krContour> profile_;  // on which the centre lies when the ball touches the hub
};

double Ball::FindLowestV(double u) const {
  const double top = GetRoom(u, 1);
  if (top < 0) {
    throw misc::krException(0, L"meshtools::FindLowestV: Tool sphere radius too big: " + misc::ToString(top) +
                                   L" vs. " + misc::ToString(radius_));
  }
  // Beside an edge that leans the ball may be clear of the hub, touch it farther up, and be clear again.
  constexpr int kSteps = 64;
  double low = 0, high = 1;
  for (int i = kSteps - 1; i > 0 && low == 0; --i) {
    const double v = static_cast<double>(i) / kSteps;
    (GetRoom(u, v) >= 0 ? high : low) = v;
  }
  double middle = (low + high) / 2, previous = std::numeric_limits<double>::max();
  constexpr int kMostSteps = 60;
  for (int i = 0; i < kMostSteps; ++i) {
    middle = (low + high) / 2;
    const double room = GetRoom(u, middle);
    (room >= 0 ? high : low) = middle;
    if (std::abs(room - previous) <= 1e-12) break;
    previous = room;
  }
  return middle;
}

bool Ball::IsClearBelow(double u, double v) const {
  constexpr int kSteps = 10;
  constexpr double kSlack = 10;  // in tolerances: the surface is no more exact
  for (int i = 0; i < kSteps; ++i) {
    if (GetRoom(u, v * i / kSteps) < -kSlack * input_.tolerance) return false;
  }
  return true;
}

void Ball::AddBetween(const Limit& from, const Limit& to, int halvings, std::vector<double>& us) const {
  const Limit mean{(from.u + to.u) / 2, (from.v + to.v) / 2};
  if (halvings == 0 || mean.v < 1e-9 || std::abs(GetRoom(mean.u, mean.v)) <= input_.tolerance) return;
  const Limit middle{mean.u, FindLowestV(mean.u)};
  AddBetween(from, middle, halvings - 1, us);
  us.push_back(middle.u);
  AddBetween(middle, to, halvings - 1, us);
}

std::vector<double> Ball::ChooseUs() const {
  constexpr int kMostHalvings = 4;
  std::vector<double> us;
  Limit previous{};
  const auto add = [&](double u) {
    const Limit limit{u, FindLowestV(u)};
    if (!us.empty()) AddBetween(previous, limit, kMostHalvings, us);
    us.push_back(u);
    previous = limit;
  };
  for (const double u : spline_.GetUEntries()) {
    if (!us.empty()) add((previous.u + u) / 2);
    add(u);
  }
  return us;
}

// By how much the radius may vary without touching hub or tolerance.
double GetRadiusExtension(const krAbstractSpline& spline, const krLowSphereInput& input, const krContour& hub,
                          double radius) {
  double nearest = std::numeric_limits<double>::max();
  for (const double u : spline.GetUEntries()) {
    const krSplinePlace place = spline.EvaluateNormal(u, 1);
    nearest = std::min(nearest, hub.GetSignedDistance(input.space, place.point) +
                                    place.normal.Dot(input.space.GetRotationAxis()) * radius);
  }
  const double room = std::min((nearest - radius) / input.tolerance, 1 / radius) * 0.49;
  return std::min(std::clamp(room, 0.0, 0.99), std::max(0.0, input.tolerance / radius)) * radius;
}

Limits FindLowestVRanges(const krAbstractSpline& spline, const krLowSphereInput& input, const krContour& hub,
                         double radius) {
  const double extension = GetRadiusExtension(spline, input, hub, radius);
  KR_ASSERT(radius > extension);
  const Ball smaller(spline, input, radius - extension), larger(spline, input, radius + extension);
  Limits limits;
  for (const double u : smaller.ChooseUs()) limits[u] = {smaller.FindLowestV(u), larger.FindLowestV(u)};
  return limits;
}

// Whether the two limits differ too much, or the ball sinks in at some places only.
bool AreLowestVRangesSuspicious(const krAbstractSpline& spline, const krLowSphereInput& input,
                                const krContour& hub, const Limits& limits) {
  const auto findExtremes = [&](double std::pair<double, double>::* side) {
    return std::minmax_element(limits.begin(), limits.end(),
                               [&](const auto& a, const auto& b) { return a.second.*side < b.second.*side; });
  };
  const auto [lowerMin, lowerMax] = findExtremes(&std::pair<double, double>::first);
  const auto [upperMin, upperMax] = findExtremes(&std::pair<double, double>::second);
  const auto differs = [](double lower, double upper) {
    return !(std::abs((upper - lower) / lower) <= 0.01);
  };
  if (differs(lowerMin->second.first, upperMin->second.second) ||
      differs(lowerMax->second.first, upperMax->second.second))
    return true;
  // How much farther from the hub the ball touches at the highest limit than at the lowest.
  const auto getRatio = [&](const auto& lowest, const auto& highest,
                            double std::pair<double, double>::* side) {
    const auto getDistance = [&](const auto& limit) {
      return hub.GetSignedDistance(input.space, spline.EvaluatePoint(limit->first, limit->second.*side));
    };
    return getDistance(highest) / getDistance(lowest);
  };
  constexpr double kMostRatio = 100;
  return getRatio(lowerMin, lowerMax, &std::pair<double, double>::first) > kMostRatio ||
         getRatio(upperMin, upperMax, &std::pair<double, double>::second) > kMostRatio;
}

// Whether the blade runs out into the hub, with normals less than 45 degrees apart at its foot.
bool AreHubNormalsAligned(const krAbstractSpline& spline, const krLowSphereInput& input,
                          const krContour& hub) {
  const double cosine = std::sqrt(0.5);
  const std::vector<double> us = spline.GetUEntries();
  return std::all_of(us.begin(), us.end(), [&](double u) {
    const krSplinePlace place = spline.EvaluateNormal(u, 0);
    const cadcam::krTCylPoint<double> at = input.space.ToCylindrical(place.point);
    const auto normal = hub.FindT(hub.GetTAtPoint(at.radius, at.height)).GetUnitNormal();
    return place.normal.Dot(RotConfSpace::TurnAboutAxis(input.space, normal, at.angle)) >= cosine;
  });
}

}  // namespace

Limits CalcLowSphereLimits(const krAbstractSpline& spline, const krLowSphereInput& input) {
  const auto hub = krContour::FromPolyLine(input.hub);
  Limits limits = FindLowestVRanges(spline, input, *hub, input.sphereRadius);
  for (int percent = 1; percent <= 6 && AreLowestVRangesSuspicious(spline, input, *hub, limits); ++percent) {
    limits = FindLowestVRanges(spline, input, *hub, input.sphereRadius * (1 + 0.01 * percent));
  }
  const Ball ball(spline, input, input.sphereRadius);
  const auto isClearBelow = [&](const auto& limit) {
    return ball.IsClearBelow(limit.first, limit.second.second);
  };
  if (AreHubNormalsAligned(spline, input, *hub) && std::ranges::all_of(limits, isClearBelow)) {
    for (auto& [u, limit] : limits) limit = {0, 0};
  }
  return limits;
}

}  // namespace meshtools
