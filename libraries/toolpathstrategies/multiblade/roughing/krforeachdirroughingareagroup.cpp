/*
 * Moves one iterator per slice through the common ts, so that a row has a position wherever an
 * iterator stands exactly at t. For each row it drops lone positions, calls ProcessRow and then
 * carries out what that asked for through removesRow_ or movesToReservoir_; removal wins if both
 * are set. Iterators only go forward, and taking out a position inside a cut splits the cut in
 * two.
 */
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareagroup.h"

#include <iterator>

#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/cuts/synchronizeareats.h"

namespace RotConfSpace {
namespace {

bool IsKept(const krSlice& slice) {
  return slice.GetAdditionalStartExtension().distance > 0 || slice.GetAdditionalEndExtension().distance > 0 ||
         slice.IsSlottingSlice();
}

void RemoveIsolated(double t, std::vector<krSliceIterator>& row) {
  // Noted up front, as a removal moves its iterator on and would make it look absent to its
  // neighbour.
  std::vector<bool> isPresent;
  for (const krSliceIterator& slice : row) isPresent.push_back(slice.IsAt(t));
  for (size_t i = 0; i < row.size(); ++i) {
    const bool hasNeighbour = (i > 0 && isPresent[i - 1]) || (i + 1 < row.size() && isPresent[i + 1]);
    if (isPresent[i] && !hasNeighbour && !IsKept(row[i].GetSlice())) row[i].RemovePosition();
  }
}

}  // namespace

krSliceIterator::krSliceIterator(double place, const std::shared_ptr<krSlice>& slice)
    : place_(place), slice_(slice), cut_(slice->begin()) {
  if (!slice->IsOneSide()) throw misc::krException(0, L"krSliceIterator: wrong slice type");
  StartCut();
}

void krSliceIterator::StartCut() {
  isNewCut_ = true;
  if (IsAtEnd()) return;
  if (GetCut().empty()) throw misc::krException(0, L"krSliceIterator: empty cut");
  position_ = GetCut().begin();
}

void krSliceIterator::Next() {
  if (IsAtEnd() || ++position_ != GetCut().end()) return;
  ++cut_;
  StartCut();
}

// Stops at the first position at or beyond t, so a slice without one there waits for a later row.
void krSliceIterator::AdvanceTo(double t) {
  const bool isRising = slice_->IsTrailingToLeading();
  while (!IsAtEnd() && (isRising ? GetPosition().GetT() < t : GetPosition().GetT() > t)) Next();
}

void krSliceIterator::RemovePosition() {
  slice_->SetIncomplete(true);
  krCut& cut = GetCut();
  const auto removed = position_, next = std::next(removed);
  const auto behind = std::next(cut_);
  // Leaves the position before it is erased, while its iterator still holds.
  Next();
  if (removed == cut.begin()) {
    cut.isStartComplete = false;
    cut.erase(removed);
  } else if (next == cut.end()) {
    cut.isEndComplete = false;
    cut.erase(removed);
    // The reservoir held positions on the way to the one just taken out.
    cut.back()->SetReservoir({});
  } else {
    // Positions at 1, 2, 3 and 4 without 3 become a cut of 1 and 2 and a new one that starts at 4.
    cut_ = slice_->insert(behind, cut.RemoveRange(removed, next, true));
    StartCut();
  }
}

void krSliceIterator::MovePreviousToReservoir() {
  if (position_ != GetCut().begin()) GetCut().MovePositionToReservoir(std::prev(position_));
}

void krForEachDirRoughingAreaGroup::Do(krDirRoughingArea& area) {
  const std::set<double> ts = SynchronizeAreaTs(area);
  if (area.empty()) return;
  Row row;
  for (const auto& [place, slice] : area) row.emplace_back(place, slice);

  std::vector<double> order(ts.begin(), ts.end());
  if (!area.begin()->second->IsTrailingToLeading()) order.assign(ts.rbegin(), ts.rend());
  for (const double t : order) {
    for (krSliceIterator& slice : row) slice.AdvanceTo(t);
    removesRow_ = movesToReservoir_ = false;
    RemoveIsolated(t, row);
    ProcessRow(t, row);
    for (krSliceIterator& slice : row) {
      if (!slice.IsAt(t)) continue;
      // Comes before the removal, which may start a new cut and mark it as such.
      slice.SetReached();
      if (removesRow_) {
        slice.RemovePosition();
      } else if (movesToReservoir_) {
        slice.MovePreviousToReservoir();
      }
    }
  }
}

void krForEachDirRoughingAreaGroup::Do(krRoughingArea& area) {
  currentArea_ = &area;
  if (area.first) Do(*area.first);
  if (area.second) Do(*area.second);
}

void krForEachDirRoughingAreaGroup::Do(krRoughingAreas& areas) {
  for (const auto& area : areas) Do(*area);
}

}  // namespace RotConfSpace
