#include "engine/link/krsweptvolume.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <limits>

#include "cadcam/measure/krminsquareddistance.h"
#include "mathdef/krangles.h"

using cadcam::krMinSquaredDistance::PointToSegment3d;

namespace {

constexpr size_t kHeights = 256;
constexpr double kOutside = std::numeric_limits<double>::infinity();

}  // namespace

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
  for (size_t i = 0; i <= kHeights; ++i)
    widestUpTo_.push_back(
        tool.GetWidestRadius(length * std::min(1.0, static_cast<double>(i + 1) / kHeights)));
  const auto getReach = [&](double along) { return widest_ * std::sqrt(std::max(0.0, 1 - along * along)); };
  std::vector<Bundle> runs, run;
  for (size_t i = 0; i < places_.size(); ++i) {
    const Place& place = places_[i];
    run.push_back({.tip = place.tip, .axis = place.axis, .time = place.time});
    const Point reach(getReach(place.axis.x), getReach(place.axis.y), getReach(place.axis.z));
    for (const Point& end : {place.tip, place.tip + place.axis * length}) {
      run.back().box.Extend(end - reach);
      run.back().box.Extend(end + reach);
    }
    if (i + 1 < places_.size() && run.size() < kLongestRun &&
        Distance(place.tip, places_[i + 1].tip) <= tool.GetToolRadius())
      continue;
    runs.push_back(Enclose(run));
    runs.back().first = i + 1 - run.size();
    runs.back().end = i + 1;
    run.clear();
  }
  if (runs.empty()) return;
  bundles_.reserve(2 * runs.size());
  bundles_.emplace_back();
  AddHalves(0, runs);
}

krSweptVolume::Bundle krSweptVolume::Enclose(std::span<const Bundle> parts) const {
  Bundle all{.tip = {}, .axis = {}, .time = parts[0].time};
  for (const Bundle& part : parts) {
    all.box.Extend(part.box);
    all.tip += part.tip;
    all.axis += part.axis;
    all.time = std::min(all.time, part.time);
  }
  all.tip = all.tip / static_cast<double>(parts.size());
  all.axis = all.axis.SquaredLength() > 1e-6 ? all.axis.Normalized() : parts[0].axis;
  for (const Bundle& part : parts) {
    const Point shift = part.tip - all.tip;
    all.tipSpread = std::max(all.tipSpread, shift.Length() + part.tipSpread);
    all.topSpread =
        std::max(all.topSpread, (shift + (part.axis - all.axis) * length_).Length() + part.topSpread);
  }
  return all;
}

// Parted where either end of the tool lies farthest apart.
void krSweptVolume::AddHalves(size_t number, std::span<Bundle> runs) {
  if (runs.size() == 1) {
    bundles_[number] = runs[0];
    return;
  }
  cadcam::kr3dBoundingBox<double> tips, tops;
  for (const Bundle& run : runs) {
    tips.Extend(run.tip);
    tops.Extend(run.tip + run.axis * length_);
  }
  const Point low = tips.GetSize(), high = tops.GetSize();
  const std::array sizes{low.x, low.y, low.z, high.x, high.y, high.z};
  const auto widest = static_cast<int>(std::ranges::max_element(sizes) - sizes.begin());
  const double height = widest < 3 ? 0 : length_;
  const auto coordinate = std::array{&Point::x, &Point::y, &Point::z}[widest % 3];
  const size_t middle = runs.size() / 2, halves = bundles_.size();
  std::ranges::nth_element(
      runs, runs.begin() + static_cast<std::ptrdiff_t>(middle), {},
      [&](const Bundle& run) { return run.tip.*coordinate + run.axis.*coordinate * height; });
  bundles_[number] = Enclose(runs);
  bundles_[number].halves = halves;
  bundles_.resize(halves + 2);
  AddHalves(halves, runs.first(middle));
  AddHalves(halves + 1, runs.subspan(middle));
}

inline double krSweptVolume::GetDistance(const Bundle& bundle, const Point& p, size_t time) const {
  if (bundle.time >= time || bundle.box.GetSquaredDistance(p) > 0) return kOutside;
  const Point way = p - bundle.tip;
  const double height = way.Dot(bundle.axis), aside = (way - bundle.axis * height).Length();
  const double perLength = length_ > 0 ? 1 / length_ : 0, rounding = 1e-6 * length_;
  // The heights at which the tool may have the point, at any of the places.
  const double lean = (bundle.tipSpread + bundle.topSpread) * perLength;
  const double reach = std::max(bundle.tipSpread, bundle.topSpread) + widest_ * lean + rounding;
  const double low = std::max(0.0, height - reach), high = std::min(length_, height + reach);
  if (!(low <= high)) return kOutside;
  const auto getRadius = [&](double at) {
    return widestUpTo_[static_cast<size_t>(static_cast<int>(at * perLength * kHeights))];
  };
  const double growth = (bundle.topSpread - bundle.tipSpread) * perLength;
  if (aside > getRadius(high) + bundle.tipSpread + std::max(growth * low, growth * high) + rounding)
    return kOutside;
  const double nearest = std::clamp(height, low, high);
  return aside - getRadius(nearest) + std::abs(height - nearest);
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
  // The tool has mostly gone on a little beside an earlier cut, one way or the other.
  if (nearby) {
    const auto at = nearby - places_.data();
    for (const int step : {0, 1, -1, 2, -2, 4, -4}) {
      if (at + step >= 0 && at + step < std::ssize(places_) && takes(places_.data()[at + step])) return true;
    }
  }
  if (bundles_.empty() || bundles_[0].box.GetSquaredDistance(p) > 0) return false;
  std::array<size_t, 64> open;  // the nearest last; one waits on each level at most
  size_t count = 0;
  open[count++] = 0;
  while (count > 0) {
    const Bundle& bundle = bundles_[open[--count]];
    if (std::any_of(places_.data() + bundle.first, places_.data() + bundle.end, takes)) return true;
    if (bundle.halves == 0) continue;
    const auto getHalf = [&](size_t half) { return std::pair(GetDistance(bundles_[half], p, time), half); };
    const auto first = getHalf(bundle.halves), second = getHalf(bundle.halves + 1);
    for (const auto& [distance, half] : {std::max(first, second), std::min(first, second)}) {
      if (distance != kOutside) open[count++] = half;
    }
  }
  return false;
}
