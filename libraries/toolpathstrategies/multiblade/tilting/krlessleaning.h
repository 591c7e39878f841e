// Looks for a way that leans less in a piece of a cut that is done.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krslice.h"
#include "toolpathstrategies/multiblade/tilting/krcutchecker.h"
#include "toolpathstrategies/multiblade/tilting/krcutmaps.h"

namespace RotConfSpace {

// A path is found through a few samples, and mended beside each one that is added. Bit by bit that may lead
// it far from the lead, while there is a better way past all of them.
class krLessLeaning {
 public:
  krLessLeaning(krCutMaps& maps, krCutChecker& checker, krSlice& slice, bool keepsEnds)
      : maps_(maps), infos_(maps.GetInfos()), checker_(checker), slice_(slice), keepsEnds_(keepsEnds) {}

  // Leaves a piece as it is where there is none. Else it may end a little earlier before a gap.
  void Improve(krCut& piece);

 private:
  // The last places before a gap may be free only for a tool that leans far, and that on much of its way to
  // there. Leaves so much of a torn end to the gap if the tool leans far on a much shorter way then.
  bool EndBeforeLeaning(krCut& piece, double length, double leaning, double sharpest);
  // Those within this length from the end that is given, if the tool has to lean there and needn't behind
  // them.
  template <class Iterator>
  size_t CountLeaningPlaces(Iterator first, Iterator end, double length);
  bool HasRoomNearLead(const std::shared_ptr<krToolPosition>& position);
  // One that leans on less of its way and turns no more sharply. Leaves the piece as it is where there is
  // none.
  bool FindWay(krCut& piece, double leaning, double sharpest);

  krCutMaps& maps_;
  krPositionTiltInfos& infos_;
  krCutChecker& checker_;
  krSlice& slice_;
  bool keepsEnds_;
};

}  // namespace RotConfSpace
