/*
 * Builds the tilt rails of blades from the lines and positions that a host supplies. The columns
 * for finishing are taken, or those for roughing joined with them, and each blade looks for the
 * column whose places lie nearest to its own rail. MakeRails then sorts that column by height and
 * U: lines give the directions, positions the geometry. Lines and positions share one index, so
 * both have to be joined in the same way.
 */
#include "toolpathstrategies/multiblade/rails/createswarftiltrails.h"

#include <limits>

#include "engine/job/kronthefly5axdata.h"
#include "toolpathstrategies/multiblade/cuts/krtiltlinesdata.h"

namespace RotConfSpace {
namespace {

template <class T>
using Columns = std::vector<krBladeBothSidesTiltInfo<T>>;

// Of the outermost blades only the sides between the others are given. On whole wheels there is a channel
// beyond them, too: what is there for finishing serves for its walls.
template <class T>
Columns<T> JoinColumns(const krBladeOneSideTiltInfo<T>& left, const Columns<T>& between,
                       const krBladeOneSideTiltInfo<T>& right, const Columns<T>& finishing) {
  // The left blade has only its right side and the right blade only its left. Two blades between
  // them give four columns.
  Columns<T> columns{{{}, left.GetTiltInfo(), {}}};
  columns.insert(columns.end(), between.begin(), between.end());
  columns.push_back({right.GetTiltInfo(), {}, {}});
  // Only with as many columns for finishing do the first and last of both stand for the same
  // blades. Otherwise the outer sides stay empty.
  if (finishing.size() == columns.size()) {
    columns.front().SetTiltInfoLeft(finishing.front().GetTiltInfoLeft());
    columns.back().SetTiltInfoRight(finishing.back().GetTiltInfoRight());
  }
  return columns;
}

// Of all places where tools stand along a blade.
std::optional<krAllRails::Point> GetMiddle(const krBladeBothSidesTiltInfo<krTiltPosition>& positions) {
  krAllRails::Point sum;
  double count = 0;
  for (const auto* side : {&positions.GetTiltInfoLeft(), &positions.GetTiltInfoRight()}) {
    for (const auto& [place, point] : *side) {
      sum += *point;
      ++count;
    }
  }
  // Without places there is no middle, and the division below would have no meaning. Places on top
  // don't count.
  if (count == 0) return {};
  return sum / count;
}

// Gives each item its height and its U.
template <class T, class Add>
void ForEachItem(const krBladeBothSidesTiltInfo<T>& column, const krPiecewiseQuadraticMap& kToU,
                 const Add& add) {
  constexpr double kTopU = 1;
  // On the sides the place holds the parameter for kToU first and the height second. Items on top
  // have a height only and get the U of the top.
  for (const auto* side : {&column.GetTiltInfoLeft(), &column.GetTiltInfoRight()}) {
    for (const auto& [place, item] : *side) add(place.second, kToU.Evaluate(place.first), *item);
  }
  for (const auto& [height, item] : column.GetTiltInfoTop()) add(height, kTopU, *item);
}

krAllRails MakeRails(const krBladeBothSidesTiltInfo<krTiltLine>& lines,
                     const krBladeBothSidesTiltInfo<krTiltPosition>& positions,
                     const krPiecewiseQuadraticMap& kToU, const krSwarfTiltRailOptions& options) {
  // Starts from a copy of what the layer gives, so each blade has rails of its own. Items of equal
  // height meet in the same rail.
  krAllRails result = options.layer;
  auto& rails = result.rails;
  ForEachItem(lines, kToU,
              [&](double height, double u, const std::pair<krTiltPosition, krTiltPosition>& line) {
                rails[height].AddValue(u, (*line.second - *line.first).Normalized());
              });
  ForEachItem(positions, kToU, [&](double height, double u, const krAllRails::Point& point) {
    rails[height].AddGeometry(u, point);
  });
  // Interpolation reads both directions and points, so heights at which the host gave only one of
  // them are dropped. This comes before smoothing, which then meets complete rails only.
  std::erase_if(rails, [](const auto& rail) {
    return rail.second.GetValues().empty() || rail.second.GetGeometry().empty();
  });
  for (auto& [height, rail] : rails) {
    if (options.smoothing != krSwarfTiltRailOptions::Smoothing::None)
      rail.Smooth(options.smoothing == krSwarfTiltRailOptions::Smoothing::Blend);
  }
  return result;
}

}  // namespace

std::optional<size_t> FindNearestBlade(const std::vector<krBladeBothSidesTiltInfo<krTiltPosition>>& blades,
                                       const krBladeBothSidesTiltInfo<krTiltPosition>& positions) {
  const auto middle = GetMiddle(positions);
  if (!middle) return {};
  std::optional<size_t> nearest;
  double least = std::numeric_limits<double>::infinity();
  for (size_t i = 0; i < blades.size(); ++i) {
    const auto other = GetMiddle(blades[i]);
    // Blades without places are passed over. At equal distance the first one stays.
    if (!other || cadcam::Distance(*other, *middle) >= least) continue;
    nearest = i;
    least = cadcam::Distance(*other, *middle);
  }
  return nearest;
}

void DoCreateSwarfTiltRails(const krOnTheFly5axData& host, const krSwarfTiltRailOptions& options,
                            krBlades& blades) {
  Columns<krTiltLine> lines = host.GetFinishingTiltLines().GetBladesBothSideLines();
  Columns<krTiltPosition> positions = host.GetFinishingTiltPositions().GetBladesBothSidePositions();
  // The columns for finishing are read first in either case, because JoinColumns fills the outer
  // sides from them.
  if (options.needsChannels) {
    const auto& roughingLines = host.GetRoughingTiltLines();
    const auto& roughingPositions = host.GetRoughingTiltPositions();
    lines = JoinColumns(roughingLines.GetLeftBladeTiltLines(), roughingLines.GetBladesBothSideLines(),
                        roughingLines.GetRightBladeTiltLines(), lines);
    positions = JoinColumns(roughingPositions.GetLeftBladeTiltPositions(),
                            roughingPositions.GetBladesBothSidePositions(),
                            roughingPositions.GetRightBladeTiltPositions(), positions);
  }
  // Without positions the blades stay untouched, also those that have no tilt rail.
  if (positions.empty()) return;
  for (const auto& blade : blades) {
    if (const auto& rail = blade->GetTiltRail()) {
      const auto column = FindNearestBlade(positions, rail->railPositions);
      // The index comes from the positions, so it has to be checked against the lines, of which a
      // host may give fewer.
      if (!column || *column >= lines.size()) continue;
      rail->allRails = misc::MakeAutoPointer<krAllRails>(
          MakeRails(lines[*column], positions[*column], rail->kToU, options));
    } else {
      blade->clear();
    }
  }
}

}  // namespace RotConfSpace
