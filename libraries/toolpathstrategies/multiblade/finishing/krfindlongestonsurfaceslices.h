// Finds the slices of a layer that follow a blade longest.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"

namespace RotConfSpace {

// The layer's slices only get their heights.
class krFindLongestOnSurfaceSlices : public krForEachSlice {
 public:
  using krForEachSlice::Do;
  // Cuts round a blade count as two.
  void Do(krBlades& blades) override;
  void operator()(krSlice& slice) override;

  // A channel between the longest right side and the longest left one of all blades, both towards the leading
  // edge. Empty when either is missing. Takes out what is empty in the layer.
  static std::shared_ptr<krDirRoughingArea> CreateRoughingArea(krImpellerLayer& layer);

 private:
  struct Longest {
    double length = 0;  // with the ball on the surface
    std::shared_ptr<krSlice> slice;
  };

  bool SplitAllAround();

  Longest left_, right_, allAround_;
};

}  // namespace RotConfSpace
