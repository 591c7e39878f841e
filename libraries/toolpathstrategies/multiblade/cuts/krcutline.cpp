/*
 * Lays a cut out as one chain of points with heights, and finds the point at a given height on it.
 * The constructor puts the reservoir of each position but the last between it and the next one,
 * and SetHeightsBehind spreads the heights over these points. GetPoint searches by bisection, so
 * heights mustn't fall along the chain, and it needs at least two places.
 */
#include "toolpathstrategies/multiblade/cuts/krcutline.h"

#include <algorithm>

namespace RotConfSpace {

krCutLine::krCutLine(const krCut& cut) {
  const krToolPosition* previous = nullptr;
  for (const auto& position : cut) {
    const size_t before = places_.size();
    if (previous && previous->GetReservoir()) {
      for (const auto& taken : *previous->GetReservoir()) places_.push_back({0, taken->GetSphereCenter()});
    }
    places_.push_back({position->GetHeight(), position->GetSphereCenter()});
    if (previous) SetHeightsBehind(before - 1);
    previous = position.get();
  }
}

// Heights count the way between the cut's own positions; those taken out share it evenly.
void krCutLine::SetHeightsBehind(size_t first) {
  const size_t last = places_.size() - 1;
  const auto getLength = [this](size_t i) {
    return cadcam::Distance(places_[i].point, places_[i + 1].point);
  };
  double length = 0;
  for (size_t i = first; i < last; ++i) length += getLength(i);
  // From height 0 to 10 over pieces 3 and 2 long, the scale is 2 and the point between gets 6.
  const double scale = length > 0 ? (places_[last].height - places_[first].height) / length : 0;
  for (size_t i = first + 1; i < last; ++i)
    places_[i].height = places_[i - 1].height + scale * getLength(i - 1);
}

krCutLine::Point krCutLine::GetPoint(double height) const {
  // Leaving both ends out of the search gives next a neighbour before it, whatever the height.
  const auto next = std::lower_bound(places_.begin() + 1, places_.end() - 1, height,
                                     [](const Place& place, double value) { return place.height < value; });
  const Place &a = *(next - 1), &b = *next;
  const double rise = b.height - a.height;
  if (!(rise > 0)) return a.point;
  return a.point + (b.point - a.point) * std::clamp((height - a.height) / rise, 0.0, 1.0);
}

}  // namespace RotConfSpace
