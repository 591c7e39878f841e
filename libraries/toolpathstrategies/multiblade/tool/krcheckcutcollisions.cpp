/*
 * Flags positions whose ball collides and tells whether slices stay within a range of t.
 */
#include "toolpathstrategies/multiblade/tool/krcheckcutcollisions.h"

namespace RotConfSpace {

void krCheckCutCollisions::operator()(krSlice&, krCut&, krToolPosition& position) {
  removesPosition_ =
      checker_->Check(position.GetSphereCenter(), position.isTemporary ? -temporaryTolerance_ : 0);
}

void krCheckHubCutsOnly::operator()(krSlice& slice) {
  double lowest, highest;
  // A slice without extremes changes nothing; one outside leaves the result false for good.
  if (slice.GetExtremeTs(lowest, highest)) result_ = result_ && lowestT_ <= lowest && highest <= highestT_;
}

}  // namespace RotConfSpace
