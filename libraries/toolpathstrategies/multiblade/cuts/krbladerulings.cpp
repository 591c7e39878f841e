#include "toolpathstrategies/multiblade/cuts/krbladerulings.h"

#include <algorithm>
#include <cmath>

namespace RotConfSpace {

krBladeRulings::Nearest krBladeRulings::FindNearest(const Point& point) const {
  const auto getPlace = [&](const Line& line) {
    return line.foot +
           line.up * std::clamp(line.up.Dot(point - line.foot) / line.up.SquaredLength(), 0.0, 1.0);
  };
  double least = 1e308, share = 0;
  size_t nearest = 0;
  Point from;
  for (size_t i = 0; i < lines_.size(); ++i) {
    const Point to = getPlace(lines_[i]), way = i > 0 ? to - from : Point(), off = point - to + way;
    const double squared = way.SquaredLength();
    const double t = squared > 0 ? std::clamp(off.Dot(way) / squared, 0.0, 1.0) : 0;
    const double distance = (off - way * t).SquaredLength();
    if (distance < least) {
      least = distance;
      share = t;
      nearest = i;
    }
    from = to;
  }
  if (lines_.empty()) return {};
  const Point before = lines_[nearest > 0 ? nearest - 1 : 0].up.Normalized(),
              after = lines_[nearest].up.Normalized();
  return {std::sqrt(least), (before * (1 - share) + after * share).Normalized()};
}

}  // namespace RotConfSpace
