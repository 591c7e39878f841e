// The pieces that a cut falls into while it is tilted.
#pragma once

#include <list>
#include <memory>

#include "toolpathstrategies/multiblade/cuts/krslice.h"
#include "toolpathstrategies/multiblade/tilting/krcutchecker.h"
#include "toolpathstrategies/multiblade/tilting/krcutmaps.h"

namespace RotConfSpace {

// In their order along the cut. The slice is marked incomplete as soon as something is lost.
class krCutPieces : public std::list<std::shared_ptr<krCut>> {
 public:
  krCutPieces(krCutMaps& maps, krCutChecker& checker, krSlice& slice)
      : maps_(maps), infos_(maps.GetInfos()), checker_(checker), slice_(slice) {}

  // The piece ends at one height, and the next one begins at the other; mostly they are the same.
  void Part(iterator at, double end, double start);
  // Takes out positions without free direction. What follows becomes the next piece; a closed cut just opens.
  void SplitAtUnusablePositions(iterator at);
  // Puts them into the slice, in place of the cut. The cursor stays at the last one, so that a walk over the
  // slice goes on behind it.
  void ReplaceCut(krSlice::iterator& cursor);

 private:
  void TrimEnds(krCut& piece);
  // From the neighbour of a position that is taken out. Maps that are empty take longest, and where one is a
  // little farther on, nothing is left between that would be worth a way down.
  template <class Iterator>
  void LookAhead(Iterator first, Iterator end);
  // For neighbours of positions that are taken out. Whole stretches go at once: else the rest of the cut
  // would be tilted anew for each of their positions.
  void LookForFreeDirection(const std::shared_ptr<krToolPosition>& position);

  krCutMaps& maps_;
  krPositionTiltInfos& infos_;
  krCutChecker& checker_;
  krSlice& slice_;
};

}  // namespace RotConfSpace
