// Walks over the slices of a layer, as bases of what works on each of them.
#pragma once

#include <memory>

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"

namespace RotConfSpace {

// Every slice comes once. The work on one may change the slice, but not the lists that hold it.
class krForEachSlice {
 public:
  virtual ~krForEachSlice() = default;

  virtual void Do(krDirRoughingArea& area);
  virtual void Do(krRoughingArea& area);
  virtual void Do(krRoughingAreas& areas);
  virtual void Do(krBlades& blades);
  // The blades, then the roughing areas.
  void Do(krImpellerLayer& layer);

  virtual void operator()(krSlice& slice) = 0;

 protected:
  // What the walk is at; the blade or the area is empty when the slice belongs to the other, or is visited
  // alone.
  std::shared_ptr<krSlice> currentSlice_;
  std::shared_ptr<krBlade> currentBlade_;
  std::shared_ptr<krRoughingArea> currentArea_;
};

// The work on a cut may put others into the slice. The walk goes on behind the cursor, which the work may
// move.
class krForEachSliceAndCut : public krForEachSlice {
 public:
  using krForEachSlice::operator();
  void operator()(krSlice& slice) override;
  virtual void operator()(krSlice& slice, krCut& cut) = 0;

 protected:
  krSlice::iterator currentCut_;
};

}  // namespace RotConfSpace
