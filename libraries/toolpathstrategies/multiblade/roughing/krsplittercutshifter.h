// Moves the outer cuts of channels towards each other where no blade holds them: in front of a splitter and
// behind the blades.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

class krSplitterCutShifter {
 public:
  // Over the distance, in t, cuts go over from their wall to their new place.
  krSplitterCutShifter(const misc::krAutoPointer<krToolPositionCreator>& creator, double distance)
      : creator_(creator), distance_(distance) {}

  // The widths of the channels must have been measured; else a krException is raised.
  void ShiftCuts(krImpellerLayer& layer) const;

 private:
  // A channel that has room for one cut only gets it in its middle.
  void ShiftOneCut(krRoughingArea& area) const;
  void ShiftSeveralCuts(krRoughingArea& area, uint64_t cutCount) const;
  void SetAngle(krToolPosition& position, double angle) const;

  misc::krAutoPointer<krToolPositionCreator> creator_;
  double distance_;
};

}  // namespace RotConfSpace
