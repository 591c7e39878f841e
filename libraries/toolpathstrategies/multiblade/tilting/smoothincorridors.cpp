#include "toolpathstrategies/multiblade/tilting/smoothincorridors.h"

#include <algorithm>
#include <cmath>

#include "cadcam/intersect/krparameterintervals.h"
#include "mathdef/fitsplinetointervals.h"
#include "mathdef/krangles.h"

namespace RotConfSpace {
namespace {

using cadcam::krContourArcFitterInternal::AddInterval;
using mathdef::kPi;
using Interval = mathdef::krValueInterval;
using Points2d = std::vector<cadcam::krTPoint2d<double>>;

constexpr double kWidening = 0.03, kPastEnd = 1e-12, kRounding = 1e-9, kTurn = 2 * kPi;
// The path keeps this far off the edges of free intervals, where they are wide enough.
constexpr double kMargin = 0.01;

// The lower side of the hull of ascending points, at one of their places.
double GetLowerHull(Points2d::const_iterator first, Points2d::const_iterator last, double x) {
  Points2d hull;
  for (auto point = first; point != last; ++point) {
    while (hull.size() > 1 &&
           (hull.back() - hull[hull.size() - 2]).Cross(*point - hull[hull.size() - 2]) <= 0)
      hull.pop_back();
    hull.push_back(*point);
  }
  const auto after =
      std::lower_bound(hull.begin(), hull.end(), x, [](const auto& p, double at) { return p.x < at; });
  if (after == hull.begin() || after->x == x) return after->y;
  const auto before = std::prev(after);
  return std::lerp(before->y, after->y, (x - before->x) / (after->x - before->x));
}

// What the values span near each of them.
std::vector<Interval> ComputeHullBand(const std::vector<krTiltStop>& stops, const std::vector<double>& values,
                                      double window, bool isClosed) {
  const double length = stops.back().height - stops.front().height + kPastEnd;
  Points2d points[2];  // the second one upside down
  for (int round = isClosed ? -1 : 0; round <= (isClosed ? 1 : 0); ++round) {
    for (size_t i = 0; i < stops.size(); ++i) {
      points[0].emplace_back(stops[i].height + round * length, values[i]);
      points[1].emplace_back(stops[i].height + round * length, -values[i]);
    }
  }
  // Evenly spaced stops often lie just as far apart.
  const double before = window * (1 + kRounding), behind = window * (1 - kRounding);
  std::vector<Interval> band;
  for (size_t i = 0; i < stops.size(); ++i) {
    const double at = stops[i].height;
    const auto get = [&](const Points2d& all) {
      const auto isBefore = [](const auto& p, double x) { return p.x < x; };
      const auto first = std::lower_bound(all.begin(), all.end(), at - before, isBefore);
      const auto last =
          std::lower_bound(first, all.end(), std::max(at + behind, std::nextafter(at, 1e308)), isBefore);
      return GetLowerHull(first, last, at);
    };
    band.push_back({std::min(values[i], get(points[0])), std::max(values[i], -get(points[1]))});
  }
  return band;
}

// What is free at the position when only one of the angles changes. Paths often run just along the edge of a
// map: both sides of it count, so that rounding doesn't decide.
std::vector<double> GetFreeBounds(const collMap::krSweepPolySet& map, const krAnglePair& angles,
                                  bool isAzimuth) {
  std::vector<double> bounds;
  for (const double side : {-kRounding, kRounding}) {
    const std::vector<double> section =
        isAzimuth ? GetCrossSectionAlongY(map, angles.y + side)
                  : GetCrossSectionAt(map, mathdef::NormalizeAngleSigned(angles.x + side));
    for (size_t i = 0; i + 1 < section.size(); i += 2) AddInterval(bounds, section[i], section[i + 1]);
  }
  return bounds;
}

// The free interval at the value, or the nearest one. Those of azimuths go on beyond pi.
Interval GetFreeInterval(const std::vector<double>& bounds, double value, bool isAzimuth) {
  constexpr Interval kUnlimited{-1e308, 1e308};
  if (bounds.size() < 2) return {value, value};
  if (isAzimuth && bounds.size() == 2 && bounds[0] <= -kPi && bounds[1] >= kPi) return kUnlimited;
  const double wrapped = isAzimuth ? mathdef::NormalizeAngleSigned(value) : value;
  size_t nearest = 0;
  double smallest = 1e308;
  for (size_t i = 0; i + 1 < bounds.size(); i += 2) {
    const double distance = std::max({0.0, bounds[i] - wrapped, wrapped - bounds[i + 1]});
    if (distance >= smallest) continue;
    smallest = distance;
    nearest = i;
  }
  Interval free{bounds[nearest], bounds[nearest + 1]};
  if (isAzimuth && free.low <= -kPi && bounds.back() >= kPi) free.low = bounds[bounds.size() - 2] - kTurn;
  if (isAzimuth && free.high >= kPi && bounds.front() <= -kPi) free.high = bounds[1] + kTurn;
  const double margin = std::min(kMargin, (free.high - free.low) / 4);
  return {free.low + margin + value - wrapped, free.high - margin + value - wrapped};
}

// Smooths one of the angles while the other one stays. Returns whether it changed.
bool SmoothAngle(const std::vector<krTiltStop>& stops, double window, bool isClosed, bool isAzimuth,
                 std::vector<krAnglePair>& path) {
  const auto angle = isAzimuth ? &krAnglePair::x : &krAnglePair::y;
  const double start = stops.front().height, length = stops.back().height - start;
  // Azimuths of a closed cut may wind round once; what is left without that closes.
  const double winding = isClosed ? path.back().*angle - path.front().*angle : 0;
  std::vector<double> heights, values, windings;
  for (size_t i = 0; i < stops.size(); ++i) {
    heights.push_back(stops[i].height);
    windings.push_back(length > 0 ? winding * (stops[i].height - start) / length : 0);
    values.push_back(path[i].*angle - windings[i]);
  }
  std::vector<Interval> corridors = ComputeHullBand(stops, values, window, isClosed);
  for (size_t i = 0; i < stops.size(); ++i) {
    Interval& corridor = corridors[i];
    corridor = {corridor.low - kWidening, corridor.high + kWidening};
    if (!stops[i].map) continue;
    const Interval free =
        GetFreeInterval(GetFreeBounds(*stops[i].map, path[i], isAzimuth), path[i].*angle, isAzimuth);
    corridor.low = std::max(corridor.low, free.low - windings[i]);
    corridor.high = std::min(corridor.high, free.high - windings[i]);
    if (corridor.low > corridor.high) corridor = {values[i], values[i]};
  }
  if (isClosed) {
    // The end is the start again, even if their maps differ a little.
    Interval& corridor = corridors.front();
    for (; heights.back() == stops.back().height; heights.pop_back(), corridors.pop_back()) {
      const Interval& end = corridors.back();
      corridor = {std::max(corridor.low, end.low), std::min(corridor.high, end.high)};
    }
    if (corridor.low > corridor.high) corridor = {values[0], values[0]};
  }
  mathdef::krExactSpline<double, double> spline(isClosed, start, start + length);
  FitSplineToIntervals(spline, heights, corridors, mathdef::kBuildFromNarrowest | mathdef::kBuildThinOut);
  bool hasChanged = false;
  for (size_t i = 0; i < stops.size(); ++i) {
    const double smoothed = spline.Eval(stops[i].height) + windings[i];
    hasChanged |= smoothed != path[i].*angle;
    path[i].*angle = smoothed;
  }
  return hasChanged;
}

}  // namespace

void SmoothInCorridors(const std::vector<krTiltStop>& stops, double window, bool isClosed,
                       std::vector<krAnglePair>& path) {
  constexpr int kMostRounds = 30;
  isClosed = isClosed && stops.back().height > stops.front().height;
  for (int i = 0; i < kMostRounds; ++i) {
    const bool hasChanged = SmoothAngle(stops, window, isClosed, false, path);
    if (!SmoothAngle(stops, window, isClosed, true, path) && !hasChanged) return;
  }
}

}  // namespace RotConfSpace
