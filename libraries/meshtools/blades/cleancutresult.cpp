/*
 * Filters and orders the cuts of all layers until each layer has the same number of them in a
 * comparable order. Covered cuts have to go first, since they would spoil the counts from which
 * the usual number is taken. KeepWholeLayers compares counts and total lengths between layers,
 * which means little before KeepMedianLayers has made the numbers of cuts equal. Sorting moves
 * cuts within their layer only. The functions change the layers in place and keep no state between
 * calls.
 */
#include "meshtools/blades/cleancutresult.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

namespace meshtools {
namespace {

using Cut = krRotarySliceNoToolResult::Cut;
using Layer = krRotarySliceNoToolResult::Layer;
using PolyLine = cadcam::kr3dPolyLine<double>;

// The largest size_t, which no index of a cut can reach.
constexpr size_t kUncovered = ~size_t(0);

// Which other cut covers each one.
std::vector<size_t> FindCovers(const std::vector<PolyLine>& lines, double tolerance) {
  std::vector<size_t> covers(lines.size(), kUncovered);
  for (size_t i = 0; i < lines.size(); ++i) {
    const cadcam::kr3dDistCalcPolyLineOpt distances(lines[i]);
    for (size_t j = 0; j < lines.size(); ++j) {
      // A later cover replaces an earlier one, so of several the last is remembered.
      if (i != j && GetMaxDistanceToPolyLine(distances, lines[j]) <= tolerance) covers[j] = i;
    }
  }
  return covers;
}

void RemoveCoveredCutsOfLayer(std::vector<Cut>& cuts, double tolerance) {
  if (cuts.size() < 2) return;
  std::vector<PolyLine> lines(cuts.size());
  for (size_t i = 0; i < cuts.size(); ++i) {
    for (const CutPoint& point : cuts[i].Points) lines[i].AddPoint(point.position);
  }
  std::vector<size_t> covers = FindCovers(lines, tolerance);
  std::vector<Cut> kept;
  for (size_t i = 0; i < cuts.size(); ++i) {
    const size_t cover = covers[i];
    // A cut covered one way only is dropped; where two cover each other, the shorter one is.
    if (cover != kUncovered && (covers[cover] != i || lines[i].GetLength() < lines[cover].GetLength()))
      continue;
    // Of two equally long cuts that cover each other, the first is kept here. With its own entry
    // cleared it no longer counts as covered by the second, which is then dropped; otherwise both
    // would stay.
    covers[i] = kUncovered;
    kept.push_back(std::move(cuts[i]));
  }
  cuts = std::move(kept);
}

bool IsOpen(const Cut& cut) {
  return cut.Type == krRotarySliceNoToolResult::CutType::Open;
}

double GetLength(const Layer& layer) {
  double length = 0;
  for (const Cut& cut : layer.Cuts) {
    for (size_t i = 1; i < cut.Points.size(); ++i)
      length += Distance(cut.Points[i - 1].position, cut.Points[i].position);
  }
  return length;
}

double GetAngleOfLowestPoint(const Cut& cut) {
  // The cut needs at least one point, or there is no minimum to read from.
  return std::ranges::min_element(cut.Points, {}, &CutPoint::v)->u;
}

}  // namespace

void RemoveCoveredCuts(krCutLayers& layers, double tolerance) {
  misc::krParallelForEach({}, layers, [&](auto& layer) { RemoveCoveredCutsOfLayer(layer.Cuts, tolerance); });
}

size_t GetMedianCutCount(const krCutLayers& layers) {
  KR_ASSERT(!layers.empty());
  std::vector<size_t> counts;
  for (const Layer& layer : layers) counts.push_back(layer.Cuts.size());
  std::ranges::sort(counts);
  // The upper one of the middle two if their number is even: 1, 1, 2, 2 gives 2.
  return counts[counts.size() / 2];
}

void KeepMedianLayers(krCutLayers& layers) {
  if (layers.empty()) return;
  std::erase_if(
      layers, [count = GetMedianCutCount(layers)](const Layer& layer) { return layer.Cuts.size() != count; });
}

bool AreMostCutsClosed(const krCutLayers& layers) {
  // As many open as closed cuts give 0, which counts as open.
  int surplus = 0;  // of closed cuts
  for (const Layer& layer : layers) {
    for (const Cut& cut : layer.Cuts) surplus += IsOpen(cut) ? -1 : 1;
  }
  return surplus > 0;
}

void KeepWholeLayers(krCutLayers& layers) {
  if (layers.empty()) return;
  // Some blades may be open beside closed ones, but then on nearly all layers. Holes tear closed ones open on
  // a few, which may be others for each blade.
  const bool areOpen = !AreMostCutsClosed(layers);
  const auto countOthers = [&](const Layer& layer) {
    return std::ranges::count_if(layer.Cuts, [&](const Cut& cut) { return IsOpen(cut) != areOpen; });
  };
  std::vector<std::ptrdiff_t> counts;
  for (const Layer& layer : layers) counts.push_back(countOthers(layer));
  std::ranges::sort(counts);
  // The lower quartile rather than the median, so that whole layers set the measure even if more
  // than half are torn: 0, 0, 0, 1, 1, 2, 2, 3 gives 0.
  const std::ptrdiff_t usual = counts[counts.size() / 4];
  std::erase_if(layers, [&](const Layer& layer) {
    const std::ptrdiff_t count = countOthers(layer);
    // Where most cuts are closed, fewer open ones than usual do no harm. Where most are open, a
    // closed one missing means that it was torn.
    return count > usual || (areOpen && count < usual);
  });
  constexpr double kShort = 0.9;
  std::vector<double> lengths;
  for (const Layer& layer : layers) lengths.push_back(GetLength(layer));
  // The first and last layers have a neighbour on one side only and are kept.
  for (size_t i = 1; i + 1 < layers.size();) {
    // Measured by the shorter neighbour, so that a blade may taper: 10, 8, 6 stays, while 10, 8,
    // 10 loses its middle.
    if (lengths[i] >= kShort * std::min(lengths[i - 1], lengths[i + 1])) {
      ++i;
      continue;
    }
    layers.erase(layers.begin() + static_cast<std::ptrdiff_t>(i));
    lengths.erase(lengths.begin() + static_cast<std::ptrdiff_t>(i));
    // With lengths 10, 8, 7, 10 the 8 passes beside the 7. Once the 7 is gone, it stands between
    // two 10s and goes too.
    i = std::max<size_t>(i - 1, 1);  // which may have been hidden behind this one
  }
}

void SortCutsByAngle(krCutLayers& layers) {
  for (Layer& layer : layers) {
    std::vector<std::pair<double, size_t>> order;
    for (size_t i = 0; i < layer.Cuts.size(); ++i)
      order.emplace_back(mathdef::PositiveModulo(GetAngleOfLowestPoint(layer.Cuts[i]), kTurn), i);
    std::ranges::sort(order);
    size_t first = 0;
    double largestGap = 0;
    for (size_t i = 0; i < order.size(); ++i) {
      // The last cut is followed by the first, so the gap across angle 0 counts as well. In
      // degrees, 10, 20, 350 have gaps of 10, 330 and 20, and the order becomes 350, 10, 20.
      const size_t next = (i + 1) % order.size();
      const double gap = mathdef::AngleDifferenceCCW(order[i].first, order[next].first);
      if (gap > largestGap) largestGap = gap, first = next;
    }
    std::rotate(order.begin(), order.begin() + static_cast<std::ptrdiff_t>(first), order.end());
    std::vector<Cut> sorted;
    for (const auto& [angle, i] : order) sorted.push_back(std::move(layer.Cuts[i]));
    layer.Cuts = std::move(sorted);
  }
}

}  // namespace meshtools
