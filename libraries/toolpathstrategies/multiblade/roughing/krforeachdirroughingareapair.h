// Walks along two slices of a channel at once, in pairs of positions at one t.
#pragma once

#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareagroup.h"

namespace RotConfSpace {

// Like the walk over all slices, this one takes out positions that only one of the two has. Nothing is walked
// in an area of one slice.
class krForEachDirRoughingAreaPair : public krForEachDirRoughingAreaGroup {
 public:
  // The first slice and the last one.
  void Do(krDirRoughingArea& area) override;
  void Do(krRoughingArea& area) override;
  using krForEachDirRoughingAreaGroup::Do;
  // The two slices to the left and to the right of a place. Nothing happens beyond the outermost slices.
  void DoAround(const krDirRoughingArea& area, double place);

 protected:
  // The walk stands at both positions; the cut is new if it is in either slice.
  virtual void ProcessPositionPair(krToolPosition& lower, krToolPosition& upper, bool isNewCut) = 0;
  void ProcessRow(double t, Row& row) override;

  // During the walk of a pair.
  const krSliceIterator *lower_ = nullptr, *upper_ = nullptr;
};

// The slices to the left and to the right of a place, which are shared: none beyond the outermost slices, one
// in an area of one slice.
krDirRoughingArea FindNeighbourSlices(const krDirRoughingArea& area, double place);

}  // namespace RotConfSpace
