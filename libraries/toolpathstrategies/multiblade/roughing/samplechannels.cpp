#include "toolpathstrategies/multiblade/roughing/samplechannels.h"

#include <algorithm>
#include <cmath>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "mathdef/longestrun.h"
#include "toolpathstrategies/multiblade/roughing/krroughareaslicecreator.h"

namespace RotConfSpace {

namespace {

using Point = krPlannedStock::Point;

// Calls visit(area, center, up, along) for places of the ball on all planned cuts, so far from each other. At
// its first place a cut has no direction yet.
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
            visit(*area, center, (*to)->GetHubDir(), end - start);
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
  const auto sample = [&](const krRoughingArea& area, const Point& center, const Point& up, const Point&) {
    // What lies farther from a cut isn't asked of it.
    const double width = std::min(2 * toolRadius, area.maxWidth.value_or(0) * area.GetCutStep());
    const double volume = step * width * layerHeight / levels;
    for (int level = 0; level < levels; ++level)
      samples.push_back({center + up * (layerHeight * level / levels), volume});
  };
  ForEachPlace(plan, step, sample);
  return samples;
}

std::optional<Point> FindUncutPlace(const krLayerPlan& plan, double layerHeight, double toolRadius,
                                    const krBallWays& cuts) {
  // In radii. Ridges, and what cuts leave that run a little aside or end a little early, are thinner.
  constexpr double kLeast = 0.1;
  // Beside the ball half as high as the layer before came, which has cut what is higher.
  const double down = std::max(0.0, 1 - layerHeight / (2 * toolRadius)), aside = std::sqrt(1 - down * down);
  cadcam::kr3dDistCalcPolyLineOpt toCuts;
  for (const auto& cut : cuts) toCuts.AddPolyLine(cut);
  toCuts.Init();
  std::vector<Point> points;  // at each place the farthest one from the cuts
  std::vector<double> distances;
  const auto look = [&](const auto&, const Point& center, const Point& up, const Point& along) {
    points.push_back(center);
    distances.push_back(0);
    const Point across = along.Cross(up);
    if (across == Point() || toCuts.Calculate(center).distance <= kLeast * toolRadius) return;
    const Point side = across.Normalized() * aside;
    for (const Point& way : {-up, side - up * down, -side - up * down}) {
      const Point point = center + way * ((1 - kLeast) * toolRadius);
      const double distance = toCuts.Calculate(point).distance;
      if (distance > distances.back()) points.back() = point, distances.back() = distance;
    }
  };
  ForEachPlace(plan, toolRadius / 2, look);
  const double farthest = points.empty() ? 0 : std::ranges::max(distances);
  const double nearest = (1 + kLeast) * toolRadius;
  if (farthest <= nearest) return std::nullopt;
  std::vector<char> isFar;
  for (const double distance : distances) isFar.push_back(distance >= (nearest + farthest) / 2);
  return points[*mathdef::FindMiddleOfLongestRun(isFar)];
}

}  // namespace RotConfSpace
