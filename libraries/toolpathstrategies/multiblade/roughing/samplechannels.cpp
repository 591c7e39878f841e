#include "toolpathstrategies/multiblade/roughing/samplechannels.h"

#include <algorithm>
#include <cmath>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "mathdef/longestrun.h"
#include "toolpathstrategies/multiblade/roughing/krroughareaslicecreator.h"

namespace RotConfSpace {

namespace {

using Point = krPlannedStock::Point;

// Calls visit(area, center, up) for places of the ball on all planned cuts, so far from each other.
template <class Visit>
void ForEachPlace(const krLayerPlan& plan, double step, const Visit& visit) {
  for (const auto& [area, creator] : plan.channels) {
    const krRoughAreaSliceCreator slices(creator);
    const krDirRoughingArea& part = area->GetDirection();
    const uint32_t count = std::max(1u, area->cutCount.value_or(2));
    for (uint32_t i = 0; i < count; ++i) {
      const auto slice = slices.CreateOneSidedSlice(part, count == 1 ? 0.5 : i / (count - 1.0));
      for (const auto& cut : *slice) {
        double next = 0, length = 0;
        for (auto to = cut->begin(), from = to; to != cut->end(); from = to++) {
          const auto &start = (*from)->GetSphereCenter(), &end = (*to)->GetSphereCenter();
          const double way = Distance(start, end);
          for (; next <= length + way; next += step) {
            const auto center = way > 0 ? start + (end - start) * ((next - length) / way) : start;
            visit(*area, center, (*to)->GetHubDir());
          }
          length += way;
        }
      }
    }
  }
}

}  // namespace

std::vector<krPlannedStock::Sample> SampleChannels(const krLayerPlan& plan, double layerHeight,
                                                   double toolRadius) {
  const double step = toolRadius;
  const int levels = std::max(1, static_cast<int>(std::ceil(layerHeight / (toolRadius / 4))));
  std::vector<krPlannedStock::Sample> samples;
  ForEachPlace(plan, step, [&](const krRoughingArea& area, const Point& center, const Point& up) {
    // What lies farther from a cut isn't asked of it.
    const double width = std::min(2 * toolRadius, area.maxWidth.value_or(0) * area.GetCutStep());
    const double volume = step * width * layerHeight / levels;
    for (int level = 0; level < levels; ++level)
      samples.push_back({center + up * (layerHeight * level / levels), volume});
  });
  return samples;
}

std::optional<Point> FindUncutPlace(const krLayerPlan& plan, double layerHeight, double toolRadius,
                                    const krBallWays& cuts) {
  cadcam::kr3dDistCalcPolyLineOpt toCuts;
  for (const auto& cut : cuts) toCuts.AddPolyLine(cut);
  toCuts.Init();
  const double depth = toolRadius - std::min(layerHeight, toolRadius) / 2;
  std::vector<Point> points;
  std::vector<double> distances;
  ForEachPlace(plan, toolRadius / 2, [&](const auto&, const Point& center, const Point& up) {
    points.push_back(center - up * depth);
    distances.push_back(toCuts.Calculate(center).distance);
  });
  if (points.empty()) return std::nullopt;
  const double farthest = std::ranges::max(distances);
  std::vector<char> isFar;
  for (const double distance : distances) isFar.push_back(distance >= farthest / 2);
  return points[*mathdef::FindMiddleOfLongestRun(isFar)];
}

}  // namespace RotConfSpace
