#include "engine/link/krsweptvolume.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "cadcam/measure/krminsquareddistance.h"
#include "mathdef/krangles.h"

using cadcam::krMinSquaredDistance::PointToSegment3d;

std::vector<krSweptVolume::Place> krSweptVolume::FindPlaces(std::span<const CIntersectionPoint> way,
                                                            double toolRadius, double length) {
  std::vector<Place> places;
  const double step = toolRadius / 3, aside = kThinnest / 2 * toolRadius;
  for (auto point = way.begin(); point != way.end(); ++point) {
    const auto time = static_cast<size_t>(point - way.begin());
    const Place next{point->position, Point(point->toolAxis), time};
    const bool isFirst = places.empty();
    const Place last = isFirst ? next : places.back();
    const double distance = Distance(last.tip, next.tip) + Distance(last.axis, next.axis) * length;
    // Corners are places, however close.
    const auto after = std::next(point);
    if (!isFirst && distance < step / 2 && after != way.end() &&
        PointToSegment3d(next.tip, last.tip, after->position) < aside * aside)
      continue;
    const int steps = std::max(1, static_cast<int>(std::ceil(distance / step)));
    for (int i = 1; i <= steps; ++i) {
      const double share = static_cast<double>(i) / steps;
      places.push_back({last.tip + (next.tip - last.tip) * share,
                        i == steps ? next.axis : mathdef::TurnTowards(last.axis, next.axis, share), time});
    }
  }
  return places;
}

krSweptVolume::krSweptVolume(const krToolOutline& tool, double length, std::vector<Place> places)
    : tool_(tool), length_(length), widest_(tool.GetWidestRadius(length)), places_(std::move(places)) {
  constexpr size_t kLongestRun = 8;
  const auto getReach = [&](double along) { return widest_ * std::sqrt(std::max(0.0, 1 - along * along)); };
  std::vector<Run> runs;
  for (size_t i = 0; i < places_.size(); ++i) {
    const Place& place = places_[i];
    if (i == 0 || i - runs.back().first == kLongestRun ||
        Distance(place.tip, places_[i - 1].tip) > tool.GetToolRadius())
      runs.push_back({{}, i, i, place.time});
    const Point reach(getReach(place.axis.x), getReach(place.axis.y), getReach(place.axis.z));
    for (const Point& end : {place.tip, place.tip + place.axis * length}) {
      runs.back().box.Extend(end - reach);
      runs.back().box.Extend(end + reach);
    }
    ++runs.back().end;
  }
  runs_ = {std::move(runs), [](const Run& run) { return run.box; }};
}

bool krSweptVolume::Contains(const Point& p, size_t time, const Place*& nearby) const {
  const auto takes = [&](const Place& place) {
    const Point way = p - place.tip;
    const double height = way.Dot(place.axis), square = (way - place.axis * height).SquaredLength();
    if (height > length_ || square > widest_ * widest_ || place.time >= time) return false;
    const double radius = tool_.GetRadius(height);
    if (radius < 0 || square > radius * radius) return false;
    nearby = &place;
    return true;
  };
  const auto isAround = [&](const Box& box) { return box.GetSquaredDistance(p) == 0; };
  // The tool has mostly gone on a little beside an earlier cut, one way or the other.
  if (nearby) {
    const auto at = nearby - places_.data();
    for (const int step : {0, 1, -1, 2, -2, 4, -4}) {
      if (at + step >= 0 && at + step < std::ssize(places_) && takes(places_.data()[at + step])) return true;
    }
  }
  return runs_.Visit(isAround, [&](const Run& run) {
    return isAround(run.box) && run.time < time &&
           std::any_of(places_.data() + run.first, places_.data() + run.end, takes);
  });
}
