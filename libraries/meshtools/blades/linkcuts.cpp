#include <algorithm>
#include <limits>
#include <numbers>

#include "mathdef/krangles.h"
#include "meshtools/blades/cleancutresult.h"

namespace meshtools {
namespace {

using Cut = krRotarySliceNoToolResult::Cut;
using CutType = krRotarySliceNoToolResult::CutType;
using Point = cadcam::krTPoint3d<double>;

const CutPoint& FindNearestPoint(const Point& place, const Cut& cut) {
  return *std::ranges::min_element(
      cut.Points, {}, [&](const CutPoint& point) { return SquaredDistance(point.position, place); });
}

// From the middle of the cut to the other one, and from there back to the nearest point. Both sides of a
// blade may have cuts of their own: those look away from each other.
double GetSquaredDistance(const Cut& cut, const Cut& other) {
  const CutPoint& middle = cut.Points[cut.Points.size() / 2];
  const CutPoint& there = FindNearestPoint(middle.position, other);
  if (cut.Type == CutType::Open && middle.normal.Dot(there.normal) < 0)
    return std::numeric_limits<double>::max();
  return SquaredDistance(FindNearestPoint(there.position, cut).position, there.position);
}

size_t FindNearestCut(const Cut& cut, const std::vector<Cut>& cuts) {
  const auto nearest =
      std::ranges::min_element(cuts, {}, [&](const Cut& other) { return GetSquaredDistance(cut, other); });
  return static_cast<size_t>(nearest - cuts.begin());
}

double GetClosedArea(const Cut& cut) {
  std::vector<CutPoint> points = cut.Points;
  points.push_back(points.front());
  return krCutPointFactory::ComputeSignedArea(points);
}

bool RunsLike(const Cut& cut, const Cut& previous) {
  const auto getGap = [&](const CutPoint& start, const CutPoint& end) {
    return SquaredDistance(start.position, previous.Points.front().position) +
           SquaredDistance(end.position, previous.Points.back().position);
  };
  return getGap(cut.Points.front(), cut.Points.back()) <= getGap(cut.Points.back(), cut.Points.front());
}

// The last of the lowest points, in the direction of growing angles, comes first.
void StartAtLowestPoint(std::vector<CutPoint>& points) {
  const auto [lowest, highest] = std::ranges::minmax_element(points, {}, &CutPoint::v);
  const double limit = lowest->v + 0.001 * (highest->v - lowest->v);
  std::vector<std::pair<double, size_t>> low;
  for (size_t i = 0; i < points.size(); ++i) {
    if (points[i].v <= limit) low.emplace_back(mathdef::WrapToNearest(0, points[i].u, kTurn), i);
  }
  std::ranges::sort(low);
  // Where they lie on both sides of the seam, the last one stands before the gap.
  const auto gap = std::ranges::adjacent_find(
      low, [](const auto& a, const auto& b) { return b.first - a.first > std::numbers::pi; });
  const size_t first = gap == low.end() ? low.back().second : gap->second;
  std::rotate(points.begin(), points.begin() + static_cast<std::ptrdiff_t>(first), points.end());
}

// Where a blade is open, the line along which it ends may have been closed like those of others.
void MakeAllOpenOrClosed(krCutLayers& layers, const std::vector<size_t>& blade) {
  const auto isOpen = [&](size_t layer) { return layers[layer].Cuts[blade[layer]].Type == CutType::Open; };
  size_t openCount = 0;
  for (size_t layer = 0; layer < layers.size(); ++layer) openCount += isOpen(layer);
  const bool isClosed = 2 * openCount < layers.size();
  for (size_t layer = 0; layer < layers.size(); ++layer) {
    if (isOpen(layer) == isClosed)
      layers[layer].Cuts[blade[layer]].Type = isClosed ? CutType::Closed : CutType::Open;
  }
}

}  // namespace

std::vector<std::vector<size_t>> LinkCuts(const krCutLayers& layers) {
  std::vector<std::vector<size_t>> blades;
  if (layers.empty()) return blades;
  for (size_t i = 0; i < layers.front().Cuts.size(); ++i) {
    std::vector<size_t>& blade = blades.emplace_back(1, i);
    for (size_t layer = 1; layer < layers.size(); ++layer) {
      const std::vector<Cut>&below = layers[layer - 1].Cuts, &cuts = layers[layer].Cuts;
      const size_t next = FindNearestCut(below[blade.back()], cuts);
      if (FindNearestCut(cuts[next], below) != blade.back()) {
        throw misc::krException(0, L"meshtools::krCutDistanceSorter: A blade has no cut in layer " +
                                       misc::ToString(layer) + L".");
      }
      blade.push_back(next);
    }
  }
  return blades;
}

void HomogenizeCuts(krCutLayers& layers, const std::vector<std::vector<size_t>>& blades) {
  for (const std::vector<size_t>& blade : blades) {
    MakeAllOpenOrClosed(layers, blade);
    const Cut* previous = nullptr;
    for (size_t layer = 0; layer < layers.size(); ++layer) {
      Cut& cut = layers[layer].Cuts[blade[layer]];
      // Open cuts of a bent blade may enclose next to nothing: their ends tell more.
      const bool isClosed = cut.Type != CutType::Open;
      const bool fits = isClosed || !previous ? GetClosedArea(cut) >= 0 : RunsLike(cut, *previous);
      if (!fits) std::reverse(cut.Points.begin(), cut.Points.end());
      if (isClosed) StartAtLowestPoint(cut.Points);
      previous = &cut;
    }
  }
}

}  // namespace meshtools
