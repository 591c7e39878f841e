// Sets the direction of travel at all positions of a layer.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"

namespace RotConfSpace {

class krSetCutDir : public krForEachSliceAndCut {
 public:
  static constexpr double kLookLength = 0.02;  // the usual one, as a part of the wheel's size

  // Behind the blades the cuts of channels turn aside on their last way. Tools needn't turn along: there the
  // direction is the one that the cut had before. As a part of the wheel's size.
  static constexpr double kChannelEnd = 0.04;

  // The direction is that from one point of the cut to another, this far behind and ahead. Up to the end
  // length from their ends, open cuts keep one direction.
  explicit krSetCutDir(double lookLength, double endLength = 0)
      : lookLength_(lookLength), endLength_(endLength) {}
  // Where a helix goes down steeply from one layer to the next, the tool needn't lean forwards against that:
  // its cuts have the direction in which they go along the layer.
  void StayOnLayer() { staysOnLayer_ = true; }

  using krForEachSliceAndCut::operator();
  // Cuts too short for a direction lose their positions.
  void operator()(krSlice& slice, krCut& cut) override;

 private:
  double lookLength_, endLength_;
  bool staysOnLayer_ = false;
};

}  // namespace RotConfSpace
