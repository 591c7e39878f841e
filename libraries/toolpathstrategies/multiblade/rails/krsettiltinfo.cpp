/*
 * Steps that visit the positions of a slice, set their lead tilt, tool direction or tilt axis, and
 * bring the values that depend on it up to date.
 */
#include "toolpathstrategies/multiblade/rails/krsettiltinfo.h"

#include "mathdef/krbandsmoother.h"
#include "toolpathstrategies/multiblade/rails/krallrails.h"

namespace RotConfSpace {

void krSetTiltInfo::operator()(krSlice& slice, krCut&, krToolPosition& position) {
  bool isLeadingToTrailing = slice.IsLeadingToTrailing();
  // A slice round the blade runs both ways: clockwise, its right flank goes from leading to
  // trailing and its left flank back.
  if (slice.IsAllAround()) isLeadingToTrailing = slice.IsClockwise() == (position.flank == krFlank::Right);
  position.SetLeadTilt(
      InterpolateMap(isLeadingToTrailing ? leadingToTrailing_ : trailingToLeading_, position.GetT()));
  creator_->UpdateToolDir(position);
}

void krApplyTiltLines::operator()(krSlice& slice) {
  krForEachSliceCutAndPos::operator()(slice);
  // The complete slice of a helical path is separate from the visited one, so its positions need
  // their own pass.
  if (const auto complete = slice.GetHelicalCompleteSlice()) krForEachSliceCutAndPos::operator()(*complete);
}

void krApplyTiltLines::operator()(krSlice&, krCut&, krToolPosition& position) {
  krToolPosition::Point direction;
  if (currentBlade_)
    direction =
        GetGivenDirection(*currentBlade_, position.flank, position.GetSphereCenter(), position.GetT());
  // Still exactly zero without a current blade or a given direction.
  if (direction == krToolPosition::Point()) direction = position.GetHubDir();
  position.SetToolDir(direction);
  krToolPositionCreator::UpdateToolDirReverse(position);
}

void krUpdateTiltAroundForRoughing::operator()(krSlice& slice, krCut&, krToolPosition& position) {
  if (slice.IsOneSide()) creator_->UpdateSphereCenter(position, slice.IsLeadingToTrailing(), true, true);
}

}  // namespace RotConfSpace
