/*
 * Stores and finds reports by the identity of the move object, so a clone of a move has no reports
 * until it is given its own.
 */
#include "cadcam/toolpath/krmovereports.h"

namespace cadcam {

void krMoveAdaptiveRoughReport::SetDirection(uint32_t direction) {
  // Checked before the assignment, so a refused value leaves the old direction in place.
  if (direction > 1) {
    throw misc::krException(0, L"cadcam::krMoveAdaptiveRoughReport::SetDirection: Invalid enum value");
  }
  direction_ = direction;
}

void krMoveReportsToolPathMapper::SetMoveReport(const Move& move, const krMoveReports& reports) {
  move.GetChecked();
  // Replaces the whole set of earlier reports of this move; nothing is merged.
  byMove_[move] = reports;
}

const krMoveReports& krMoveReportsToolPathMapper::GetMoveReport(const Move& move) const {
  if (const krMoveReports* reports = FindMoveReport(move)) return *reports;
  throw misc::krException(
      0, L"krMoveReportsToolPathMapper ->  No move report found for the given toolpath move.");
}

const krMoveReports* krMoveReportsToolPathMapper::FindMoveReport(const Move& move) const {
  move.GetChecked();
  const auto found = byMove_.find(move);
  // The pointer stays valid when other moves are added, but not after Clear.
  return found == byMove_.end() ? nullptr : &found->second;
}

}  // namespace cadcam
