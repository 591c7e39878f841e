// Smooths the hub's direction along cuts, and with it the tool's.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

class krSmoothHubNormals : public krForEachSliceAndCut {
 public:
  // No component of a direction changes by more than the tolerance.
  krSmoothHubNormals(const misc::krAutoPointer<krToolPositionCreator>& creator, double tolerance)
      : creator_(creator), tolerance_(tolerance) {}

  using krForEachSliceAndCut::operator();
  void operator()(krSlice& slice, krCut& cut) override;

 private:
  misc::krAutoPointer<krToolPositionCreator> creator_;
  double tolerance_;
};

}  // namespace RotConfSpace
