#include "toolpathstrategies/multiblade/roughing/samplechannels.h"

#include <algorithm>
#include <cmath>

#include "toolpathstrategies/multiblade/roughing/krroughareaslicecreator.h"

namespace RotConfSpace {

std::vector<krPlannedStock::Sample> SampleChannels(const krRoughingAreas& areas,
                                                   const misc::krAutoPointer<krToolPositionCreator>& creator,
                                                   double layerHeight, double toolRadius) {
  const krRoughAreaSliceCreator slices(creator);
  const double step = toolRadius;
  const int levels = std::max(1, static_cast<int>(std::ceil(layerHeight / (toolRadius / 4))));
  std::vector<krPlannedStock::Sample> samples;
  for (const auto& area : areas) {
    const krDirRoughingArea& part = area->first ? *area->first : *area->second;
    const uint32_t count = std::max(1u, area->cutCount.value_or(2));
    // What lies farther from a cut isn't asked of it.
    const double width = std::min(2 * toolRadius, area->maxWidth.value_or(0) * area->GetCutStep());
    const double volume = step * width * layerHeight / levels;
    for (uint32_t i = 0; i < count; ++i) {
      const auto slice = slices.CreateOneSidedSlice(part, count == 1 ? 0.5 : i / (count - 1.0));
      for (const auto& cut : *slice) {
        double next = 0, length = 0;
        for (auto to = cut->begin(), from = to; to != cut->end(); from = to++) {
          const auto &start = (*from)->GetSphereCenter(), &end = (*to)->GetSphereCenter();
          const double way = Distance(start, end);
          for (; next <= length + way; next += step) {
            const auto center = way > 0 ? start + (end - start) * ((next - length) / way) : start;
            for (int level = 0; level < levels; ++level)
              samples.push_back({center + (*to)->GetHubDir() * (layerHeight * level / levels), volume});
          }
          length += way;
        }
      }
    }
  }
  return samples;
}

}  // namespace RotConfSpace
