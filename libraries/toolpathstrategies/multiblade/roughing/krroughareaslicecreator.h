// Makes slices between those that a channel has.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

// Serves any number of threads.
class krRoughAreaSliceCreator {
 public:
  explicit krRoughAreaSliceCreator(const misc::krAutoPointer<krToolPositionCreator>& creator)
      : creator_(creator) {}

  // The slice at this place across the channel, interpolated between its neighbours. These stay as they are.
  // Without cuts where the neighbours have none side by side, and beyond the outermost slices.
  std::shared_ptr<krSlice> CreateOneSidedSlice(const krDirRoughingArea& area, double place) const;

 private:
  misc::krAutoPointer<krToolPositionCreator> creator_;
};

}  // namespace RotConfSpace
