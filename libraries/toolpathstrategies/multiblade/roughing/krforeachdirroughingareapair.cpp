/*
 * Reduces the row walk to two slices by building a small area that shares them, so positions taken
 * out vanish from the caller's slices, too. ProcessRow then passes on only rows in which both
 * slices stand at t.
 */
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareapair.h"

#include <iterator>

namespace RotConfSpace {

krDirRoughingArea FindNeighbourSlices(const krDirRoughingArea& area, double place) {
  constexpr double kSamePlace = 1e-12;
  krDirRoughingArea neighbours;
  if (area.empty() || !(place >= area.begin()->first - kSamePlace) ||
      !(place <= area.rbegin()->first + kSamePlace)) {
    return neighbours;
  }
  auto upper = area.lower_bound(place);
  // With slices at 0, 0.5 and 1, place 0 gives 0 and 0.5, and place 0.5 gives the same two.
  if (upper == area.begin() && area.size() > 1) ++upper;
  // Reached when the place exceeds the last slice within the tolerance.
  if (upper == area.end()) --upper;
  neighbours.insert(*upper);
  if (upper != area.begin()) neighbours.insert(*std::prev(upper));
  return neighbours;
}

void krForEachDirRoughingAreaPair::Do(krDirRoughingArea& area) {
  if (area.size() < 2) return;
  krDirRoughingArea pair;
  pair.insert(*area.begin());
  pair.insert(*area.rbegin());
  krForEachDirRoughingAreaGroup::Do(pair);
}

void krForEachDirRoughingAreaPair::Do(krRoughingArea& area) {
  if (area.first) Do(*area.first);
  if (area.second) Do(*area.second);
}

void krForEachDirRoughingAreaPair::DoAround(const krDirRoughingArea& area, double place) {
  krDirRoughingArea pair = FindNeighbourSlices(area, place);
  Do(pair);
}

void krForEachDirRoughingAreaPair::ProcessRow(double t, Row& row) {
  lower_ = &row.front();
  upper_ = &row.back();
  if (row.size() < 2 || !lower_->IsAt(t) || !upper_->IsAt(t)) return;
  ProcessPositionPair(lower_->GetPosition(), upper_->GetPosition(), lower_->IsNewCut() || upper_->IsNewCut());
}

}  // namespace RotConfSpace
