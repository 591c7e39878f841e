// Sets the direction of travel at all positions of a layer.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"

namespace RotConfSpace {

class krSetCutDir : public krForEachSliceAndCut {
 public:
  static constexpr double kLookLength = 0.02;  // the usual one, as a part of the wheel's size

  // The direction is that from one point of the cut to another, this far behind and ahead.
  explicit krSetCutDir(double lookLength) : lookLength_(lookLength) {}

  using krForEachSliceAndCut::operator();
  // Cuts too short for a direction lose their positions.
  void operator()(krSlice& slice, krCut& cut) override;

 private:
  double lookLength_;
};

}  // namespace RotConfSpace
