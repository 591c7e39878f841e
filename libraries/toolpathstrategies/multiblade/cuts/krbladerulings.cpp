#include "toolpathstrategies/multiblade/cuts/krbladerulings.h"

#include <algorithm>

namespace RotConfSpace {

krBladeRulings::Nearest krBladeRulings::FindNearest(const Point& center) const {
  const auto getFoot = [&](const cc::krStaticPos& tool) {
    return tool.point + tool.axis * tool.axis.Dot(center - tool.point);
  };
  double least = 1e308, share = 0;
  size_t nearest = 0;
  Point from = getFoot(way_.front());
  for (size_t i = 1; i < way_.size(); ++i) {
    const Point to = getFoot(way_[i]), way = to - from, off = center - from;
    const double squared = way.SquaredLength();
    const double t = squared > 0 ? std::clamp(off.Dot(way) / squared, 0.0, 1.0) : 0;
    const double distance = (off - way * t).SquaredLength();
    if (distance < least) least = distance, share = t, nearest = i;
    from = to;
  }
  if (nearest == 0) return {};
  const Point direction = way_[nearest - 1].axis * (1 - share) + way_[nearest].axis * share;
  return {std::sqrt(least), direction.Normalized()};
}

}  // namespace RotConfSpace
