/*
 * Answers two questions about a layer: over which range of t it meets blades, and how long its
 * cuts are. GetTBounds finds the range, and HasIntersections and GetImpellerSize build on its
 * result. It reads the data the layer was made from, while MeasureLength reads the cuts the layer
 * holds now, so changes to the cuts leave the range alone.
 */
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"

#include <algorithm>

namespace RotConfSpace {

void krImpellerLayer::SetData(const krRotaryConfigurationSpace& space) {
  space_ = space;
}

void krImpellerLayer::SetData(const krBlades& blades) {
  givenBlades_ = blades;
}

bool krImpellerLayer::HasIntersections() const {
  double lowest, highest;
  return GetTBounds(lowest, highest);
}

// When nothing is found both outputs stay unset, so callers must test the result before they read
// them.
bool krImpellerLayer::GetTBounds(double& lowest, double& highest) const {
  bool found = false;
  const auto add = [&](double low, double high) {
    lowest = found ? std::min(lowest, low) : low;
    highest = found ? std::max(highest, high) : high;
    found = true;
  };
  for (const auto& blade : givenBlades_) {
    for (const auto& slice : *blade) {
      double low, high;
      if (slice->GetExtremeTs(low, high)) add(low, high);
    }
  }
  if (space_.rays) {
    for (const krRay& ray : *space_.rays) {
      if (!ray.IsCompleteRay()) add(ray.GetV(), ray.GetV());
    }
  }
  return found;
}

double krImpellerLayer::GetImpellerSize() const {
  double lowest, highest;
  return GetTBounds(lowest, highest) ? highest - lowest : 0;
}

double krImpellerLayer::MeasureLength() {
  double length = blades_.MeasureLength() + adaptivePaths.MeasureLength();
  roughAreas_.SetHeights();
  const auto measure = [](const krDirRoughingArea& direction) {
    double sum = 0;
    for (const auto& [place, slice] : direction) sum += slice->GetLength();
    return sum;
  };
  for (const auto& area : roughAreas_) {
    double sum = 0, planned = 0;
    for (const auto& direction : {area->first, area->second}) {
      if (!direction) continue;
      sum += measure(*direction);
      // Two directions of 100 each give a sum of 200 and planned 100, so 100 counts. If tilting
      // leaves 30 and 40 of them, 70 counts.
      planned = std::max(planned, measure(direction->untilted ? *direction->untilted : *direction));
    }
    // Both directions go the same ways. Where something is in between, each goes its part of them. Slices
    // that tilting has added make a channel no longer.
    length += std::min(sum, planned);
  }
  return length;
}

}  // namespace RotConfSpace
