// Chooses the tool's directions for channels that are cleared in arcs.
//
// A cut runs from one wall to the other. At its ends the tool stands as upright as it can, and changes little
// from cut to cut; between them it leans only where something is in its way.
#pragma once

#include <functional>

#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"

namespace RotConfSpace {

class krAdaptiveTilter {
 public:
  struct Options {
    misc::krAutoPointer<const krNewTilterInterface> tilter;
    misc::krAutoPointer<krForEachSliceAndCut> cutDirection;  // sets the direction of travel
    bool isReverse = false;        // cuts follow each other from the leading to the trailing edge
    bool hasSeparateEnds = false;  // else both ends of a cut point the same way where that leans them little
    double smoothingLength = 0;    // in t: within it directions are levelled out
  };
  explicit krAdaptiveTilter(const Options& options) : options_(options) {}

  // Slices that cut and slices that lead from one to the next follow each other. What can't be reached is
  // taken out, and with it whole links, also those whose ends are gone. A channel without any direction loses
  // all slices.
  void TiltBlade(krBlade& blade) const;

  // The same for a channel that is like another one, where something else may stand beside it. Of that one's
  // slices, which were tilted and then turned to here, those that are free stay as they are. Both have the
  // same slices, unless that one lost all of them. Returns false, and changes nothing, where it did, or where
  // too many aren't free.
  using IsFree = std::function<bool(const std::shared_ptr<krSlice>& slice)>;
  bool RepeatBlade(const krBlade& known, const IsFree& isFree, krBlade& blade) const;

 private:
  class Channel;

  Options options_;
};

}  // namespace RotConfSpace
