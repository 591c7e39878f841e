/*
 * Finds how far a point lies from the surface between neighbouring lines, and the direction there,
 * both from a chain of places: on each line the one nearest to the point.
 */
#include "toolpathstrategies/multiblade/cuts/krbladerulings.h"

#include <algorithm>
#include <cmath>

namespace RotConfSpace {

krBladeRulings::Nearest krBladeRulings::FindNearest(const Point& point) const {
  const auto getPlace = [&](const Line& line) {
    return line.foot +
           line.up * std::clamp(line.up.Dot(point - line.foot) / line.up.SquaredLength(), 0.0, 1.0);
  };
  std::vector<Point> places;
  for (const Line& line : lines_) places.push_back(getPlace(line));
  double least = 1e308, share = 0;
  size_t nearest = 0;
  for (size_t i = 0; i < lines_.size(); ++i) {
    // The first line stands alone, so a single one still gives a distance.
    const Point way = i > 0 ? places[i] - places[i - 1] : Point(), off = point - places[i] + way;
    const double squared = way.SquaredLength();
    const double t = squared > 0 ? std::clamp(off.Dot(way) / squared, 0.0, 1.0) : 0;
    const double distance = (off - way * t).SquaredLength();
    if (distance < least) {
      least = distance;
      share = t;
      nearest = i;
    }
  }
  if (lines_.empty()) return {};
  const double distance = std::sqrt(least);
  Point sum;
  for (size_t i = 1; i < lines_.size(); ++i) {
    // At distance 2 and reach 3, a stretch whose middle is 4 away weighs 1 times its length, and
    // from 5 on it drops out.
    const double weight = distance + reach_ - cadcam::Distance(point, (places[i - 1] + places[i]) / 2);
    if (weight <= 0) continue;
    sum += (lines_[i - 1].up.Normalized() + lines_[i].up.Normalized()) *
           (weight * cadcam::Distance(places[i - 1], places[i]));
  }
  if (sum.SquaredLength() > 0) return {distance, sum.Normalized()};
  // Without weights, as with a single line, the lines at the nearest place are blended: a share of
  // 0.25 takes three quarters from the one before.
  const Point before = lines_[nearest > 0 ? nearest - 1 : 0].up.Normalized(),
              after = lines_[nearest].up.Normalized();
  return {distance, (before * (1 - share) + after * share).Normalized()};
}

}  // namespace RotConfSpace
