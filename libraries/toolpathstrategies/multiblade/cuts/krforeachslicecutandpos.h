// Walks over the positions of a layer's cuts, as a base of what works on each of them.
#pragma once

#include <vector>

#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"

namespace RotConfSpace {

// The work on a position may change it, and put in positions before it: they aren't visited. It may also take
// out earlier ones, unless the walk removes some as well.
class krForEachSliceCutAndPos : public krForEachSliceAndCut {
 public:
  using krForEachSliceAndCut::operator();
  // When it ends, the cut is split where positions were removed. The parts follow it in the slice, and the
  // walk over the cuts goes on behind them.
  void operator()(krSlice& slice, krCut& cut) override;
  virtual void operator()(krSlice& slice, krCut& cut, krToolPosition& position) = 0;

 protected:
  krCut::iterator currentPosition_;
  bool removesPosition_ = false;  // set by the work on a position that is to go

 private:
  struct Run {
    krCut::iterator first, last;  // the last one stays
  };
  void Remove(const std::vector<Run>& runs, krSlice& slice, krCut& cut);
};

}  // namespace RotConfSpace
