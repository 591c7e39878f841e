// Keeps the tool from turning by too much in one move.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"

namespace RotConfSpace {

class krAngleChangeEnsurer : public krForEachSliceAndCut {
 public:
  // In radians; 0 or less changes nothing.
  explicit krAngleChangeEnsurer(double maxAngleChange) : maxAngleChange_(maxAngleChange) {}

  using krForEachSliceAndCut::operator();
  // Puts positions in between that turn the tool evenly. Also renews all tilts and heights.
  void operator()(krSlice& slice, krCut& cut) override;

 private:
  double maxAngleChange_;
};

}  // namespace RotConfSpace
