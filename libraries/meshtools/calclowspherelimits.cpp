/*
 * Finds, for places u along a blade surface, the v at which a ball resting on the surface comes up
 * against the hub. The hub line is offset by the ball's radius, so that a bisection in v only has
 * to watch on which side of the offset line the ball's centre lies. This is done for a slightly
 * smaller and a slightly larger ball, whose results form the two ends of each range. Ranges that
 * look unreliable are computed again with a larger ball, and where the blade runs out smoothly
 * into the hub, zeros replace them all.
 */
#include <algorithm>
#include <cmath>
#include <limits>

#include "cadcam/planar/offsetopenprofile.h"
#include "meshtools/krlowspheretransspline.h"

namespace meshtools {
namespace {

using Limits = krLowSphereTransSpline::Limits;
using Point = krAbstractSpline::Point;
using RotConfSpace::krContour;

// Of the ball's centre from a profile; not negative while the ball is clear of it.
double GetCentreDistance(const krAbstractSpline& spline, const krLowSphereInput& input,
                         const krContour& profile, double radius, double u, double v) {
  const krSplinePlace place = spline.EvaluateNormal(u, v);
  return profile.GetSignedDistance(input.space, place.point + place.normal * radius);
}

// Bisects v between 0 and 1. The ball has to be clear of the profile at v = 1, otherwise there is
// nothing to bracket and it raises. From then on high is a place where the ball is clear, and low
// one where it isn't, or still 0. If the ball is clear all the way down, the result runs towards
// 0.
double FindLowestV(const krAbstractSpline& spline, const krLowSphereInput& input, const krContour& profile,
                   double radius, double u) {
  const double top = GetCentreDistance(spline, input, profile, radius, u, 1);
  if (top < 0) {
    throw misc::krException(0, L"meshtools::FindLowestV: Tool sphere radius too big: " + misc::ToString(top) +
                                   L" vs. " + misc::ToString(radius));
  }
  double low = 0, high = 1, middle = 0.5, previous = std::numeric_limits<double>::max();
  constexpr int kMostSteps = 60;
  for (int i = 0; i < kMostSteps; ++i) {
    middle = (low + high) / 2;
    const double distance = GetCentreDistance(spline, input, profile, radius, u, middle);
    (distance >= 0 ? high : low) = middle;
    // Can't stop in the first round, as previous starts at the largest double.
    if (std::abs(distance - previous) <= 1e-12) break;
    previous = distance;
  }
  return middle;
}

// Also half-way between the entries: at the edges of a blade the limit changes quickly.
std::vector<double> GetLimitUs(const krAbstractSpline& spline) {
  std::vector<double> us;
  for (const double u : spline.GetUEntries()) {
    // Entries 0, 0.4 and 1 give 0, 0.2, 0.4, 0.7 and 1.
    if (!us.empty()) us.push_back((us.back() + u) / 2);
    us.push_back(u);
  }
  return us;
}

std::vector<double> FindLowestVs(const krAbstractSpline& spline, const krLowSphereInput& input,
                                 double radius) {
  // The radius has to be the same one that FindLowestV gets: the ball touches the hub just when
  // its centre lies on the line offset by that radius. An offset that falls into pieces, or
  // vanishes, can't serve as the one profile to measure from.
  const auto offset = cadcam::OffsetOpenProfile(input.hub, -radius, input.tolerance);
  if (offset.size() != 1) {
    throw misc::krException(0, L"meshtools::FindLowestVForRadius: Invalid offset result.");
  }
  const auto profile = krContour::FromPolyLine(offset[0]);
  std::vector<double> result;
  for (const double u : GetLimitUs(spline)) result.push_back(FindLowestV(spline, input, *profile, radius, u));
  return result;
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
  // With radius 5, tolerance 0.01 and nearest 8, room is min(300, 0.2) * 0.49 = 0.098, but 0.01 /
  // 5 = 0.002 is less, so the extension is 0.01. It exceeds neither the tolerance nor 0.99 of the
  // radius, and is 0 where nearest isn't above the radius.
  return std::min(std::clamp(room, 0.0, 0.99), std::max(0.0, input.tolerance / radius)) * radius;
}

Limits FindLowestVRanges(const krAbstractSpline& spline, const krLowSphereInput& input, const krContour& hub,
                         double radius) {
  const double extension = GetRadiusExtension(spline, input, hub, radius);
  KR_ASSERT(radius > extension);
  const std::vector<double> us = GetLimitUs(spline);
  const std::vector<double> lower = FindLowestVs(spline, input, radius - extension);
  const std::vector<double> upper = FindLowestVs(spline, input, radius + extension);
  Limits limits;
  // Both lists were computed for the places of GetLimitUs, in the same order as us, so equal
  // indices belong together.
  for (size_t i = 0; i < us.size(); ++i) limits[us[i]] = {lower[i], upper[i]};
  return limits;
}

// Whether the two limits differ too much, or the ball sinks in at some places only.
bool AreLowestVRangesSuspicious(const krAbstractSpline& spline, const krLowSphereInput& input,
                                const krContour& hub, const Limits& limits) {
  const auto findExtremes = [&](double std::pair<double, double>::*side) {
    return std::minmax_element(limits.begin(), limits.end(),
                               [&](const auto& a, const auto& b) { return a.second.*side < b.second.*side; });
  };
  const auto [lowerMin, lowerMax] = findExtremes(&std::pair<double, double>::first);
  const auto [upperMin, upperMax] = findExtremes(&std::pair<double, double>::second);
  const auto differs = [](double lower, double upper) {
    // Negated so that 0 / 0, which is not a number, counts as a difference. From 0.2 to 0.203 it
    // is 1.5 percent and differs, from 0.2 to 0.201 only 0.5 percent.
    return !(std::abs((upper - lower) / lower) <= 0.01);
  };
  if (differs(lowerMin->second.first, upperMin->second.second) ||
      differs(lowerMax->second.first, upperMax->second.second))
    return true;
  // How much farther from the hub the ball touches at the highest limit than at the lowest.
  const auto getRatio = [&](const auto& lowest, const auto& highest,
                            double std::pair<double, double>::*side) {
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
    // The hub's normal comes from its plane profile, so it must be turned to the angle of the
    // blade's foot point before the two can be compared.
    return place.normal.Dot(RotConfSpace::TurnAboutAxis(input.space, normal, at.angle)) >= cosine;
  });
}

}  // namespace

Limits CalcLowSphereLimits(const krAbstractSpline& spline, const krLowSphereInput& input) {
  const auto hub = krContour::FromPolyLine(input.hub);
  Limits limits = FindLowestVRanges(spline, input, *hub, input.sphereRadius);
  // Each try starts from the given radius again: a ball of 10 is tried as 10.1, 10.2 and so on up
  // to 10.6. The ranges of the last try are kept whatever they look like.
  for (int percent = 1; percent <= 6 && AreLowestVRangesSuspicious(spline, input, *hub, limits); ++percent) {
    limits = FindLowestVRanges(spline, input, *hub, input.sphereRadius * (1 + 0.01 * percent));
  }
  if (AreHubNormalsAligned(spline, input, *hub)) {
    for (auto& [u, limit] : limits) limit = {0, 0};
  }
  return limits;
}

}  // namespace meshtools
