/*
 * Goes through the slices of one direction row by row, a row being their positions at one t, and
 * finds out at each row whether the one before it can go. The verdict is left in
 * movesToReservoir_. The anchors, the last positions that stay, are carried from row to row, so
 * the rows must come in the order of the walk.
 */
#include "toolpathstrategies/multiblade/roughing/krmoveroughingpairsintoreservoir.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace RotConfSpace {

void krMoveRoughingPairsIntoReservoir::Do(krDirRoughingArea& area) {
  anchors_.clear();
  isAnchorFresh_ = false;
  krForEachDirRoughingAreaGroup::Do(area);
}

void krMoveRoughingPairsIntoReservoir::Do(krRoughingArea& area) {
  currentArea_ = &area;
  if (area.first) Do(*area.first);
  if (!area.second) return;
  // Runs the other way; from the same end both keep positions at the same places.
  const auto reversed = area.second->Reverse();
  Do(*reversed);
  area.second = reversed->Reverse();
}

bool krMoveRoughingPairsIntoReservoir::CanSkipPrevious(double t, const Row& row) const {
  // One slice that can't spare its position keeps the whole row, so that the slices go on sharing
  // their t.
  for (size_t i = 0; i < row.size(); ++i) {
    if (!row[i].IsAt(t)) continue;
    const krCut::iterator anchor = anchors_[i], position = row[i].GetPositionIterator();
    if (std::abs((*position)->GetHeight() - (*anchor)->GetHeight()) > options_.maxSpacing) return false;
    if (options_.tolerance && !krCut::SphereCenterInTol(anchor, position, *options_.tolerance)) return false;
  }
  return true;
}

void krMoveRoughingPairsIntoReservoir::ProcessRow(double t, Row& row) {
  const auto anyOf = [&](const auto& check) {
    return std::any_of(row.begin(), row.end(),
                       [&](const auto& slice) { return slice.IsAt(t) && check(slice); });
  };
  const auto setAnchors = [&](int distance) {
    anchors_.resize(row.size());
    for (size_t i = 0; i < row.size(); ++i) {
      if (row[i].IsAt(t)) anchors_[i] = std::prev(row[i].GetPositionIterator(), distance);
    }
  };
  const bool startsCut = anyOf([](const krSliceIterator& slice) { return slice.IsNewCut(); });
  // With heights 0, 1, 2 and 3 and a maxSpacing of 2, the row at 2 lets 1 go. The row at 3 is too
  // far from 0, so 2 stays and becomes the anchor.
  if (!startsCut && !isAnchorFresh_) {
    movesToReservoir_ = CanSkipPrevious(t, row);
    // No slice starts a cut here, so stepping back one position stays within the cut.
    if (!movesToReservoir_) setAnchors(1);
  }
  isAnchorFresh_ = startsCut || anyOf([](const krSliceIterator& slice) {
                     return std::next(slice.GetPositionIterator()) == slice.GetCut().end();
                   });
  // Rows where a cut starts or ends become anchors themselves, and the next row then has nothing
  // to decide.
  if (isAnchorFresh_) setAnchors(0);
}

}  // namespace RotConfSpace
