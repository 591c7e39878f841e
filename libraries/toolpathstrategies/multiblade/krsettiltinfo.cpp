/*
 * Function objects that set how the tool stands at each position of a slice: by a lead tilt looked
 * up at t, by the tilt lines of the current blade, or, for slices on one side, by a new sphere
 * centre.
 */
#include "toolpathstrategies/multiblade/krsettiltinfo.h"

#include "mathdef/krbandsmoother.h"
#include "platform/tpengine/impeller/krtiltlinesdata.h"
#include "toolpathstrategies/multiblade/krallrails.h"

namespace RotConfSpace {

void krSetTiltInfo::operator()(krSlice& slice, krCut&, krToolPosition& position) {
  bool isLeadingToTrailing = slice.IsLeadingToTrailing();
  // Round a blade the two flanks run in opposite directions, so each position decides for itself.
  // Clockwise means leading to trailing on the right flank and trailing to leading on the left.
  if (slice.IsAllAround()) isLeadingToTrailing = slice.IsClockwise() == (position.flank == krFlank::Right);
  position.SetLeadTilt(
      InterpolateMap(isLeadingToTrailing ? leadingToTrailing_ : trailingToLeading_, position.GetT()));
  creator_->UpdateToolDir(position);
}

void krApplyTiltLines::operator()(krSlice& slice) {
  krForEachSliceCutAndPos::operator()(slice);
  // The complete slice is an object of its own, which the call above doesn't pass on to this
  // operator.
  if (const auto complete = slice.GetHelicalCompleteSlice()) krForEachSliceCutAndPos::operator()(*complete);
}

void krApplyTiltLines::operator()(krSlice&, krCut&, krToolPosition& position) {
  // The hub direction stays in force if there is no blade, no tilt rail or no rails in it.
  krToolPosition::Point direction = position.GetHubDir();
  misc::krAutoPointer<krTiltLinesData> rail;
  if (currentBlade_) rail = currentBlade_->GetTiltRail();
  if (rail && rail->allRails && !rail->allRails->rails.empty()) {
    double place = 0;
    if (position.flank == krFlank::Left) place = rail->tuLeft.Evaluate(position.GetT());
    if (position.flank == krFlank::Right) place = rail->tuRight.Evaluate(position.GetT());
    direction = InterpolateTiltDirection(*rail->allRails, position.GetSphereCenter(), place).Normalized();
  }
  position.SetToolDir(direction);
  krToolPositionCreator::UpdateToolDirReverse(position);
}

void krUpdateTiltAroundForRoughing::operator()(krSlice& slice, krCut&, krToolPosition& position) {
  if (slice.IsOneSide()) creator_->UpdateSphereCenter(position, slice.IsLeadingToTrailing(), true, true);
}

}  // namespace RotConfSpace
