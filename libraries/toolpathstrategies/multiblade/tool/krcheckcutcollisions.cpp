#include "toolpathstrategies/multiblade/tool/krcheckcutcollisions.h"

namespace RotConfSpace {

bool krCheckCollisions::Check(const krToolPosition& position) const {
  const double growth = position.isTemporary ? -options_.temporaryTolerance : 0;
  if (options_.ballChecker && options_.ballChecker->Check(position.GetSphereCenter(), growth)) return true;
  if (!options_.toolChecker) return false;
  const cc::krStaticPos tip = CreateToolTipFrame(options_.tipSource, position);
  if (growth == 0) return options_.toolChecker->CheckPosition(tip);
  return options_.toolChecker->CheckPositionWithOffset(tip, cc::krCollOpToolParams::FromOffset(growth), 0);
}

void krCheckCutCollisions::operator()(krSlice&, krCut&, krToolPosition& position) {
  removesPosition_ = checker_.Check(position);
}

void krCheckHubCutsOnly::operator()(krSlice& slice) {
  double lowest, highest;
  if (slice.GetExtremeTs(lowest, highest)) result_ = result_ && lowestT_ <= lowest && highest <= highestT_;
}

}  // namespace RotConfSpace
