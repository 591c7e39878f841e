// Positions that are made for a check and taken out afterwards.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslicecutandpos.h"

namespace RotConfSpace {

// Puts one between positions where the tool turns by more than the angle, in radians.
class krCreateTemporaryPositionsBasedOnAngleChange : public krForEachSliceCutAndPos {
 public:
  explicit krCreateTemporaryPositionsBasedOnAngleChange(double maxAngleChange);

  using krForEachSliceCutAndPos::operator();
  void operator()(krSlice& slice) override;
  void operator()(krSlice& slice, krCut& cut, krToolPosition& position) override;

 private:
  double lowestCosine_;
};

// Those at which a cut ends now stay.
class krRemoveTemporaryPositions : public krForEachSliceAndCut {
 public:
  using krForEachSliceAndCut::operator();
  void operator()(krSlice& slice, krCut& cut) override;
};

}  // namespace RotConfSpace
