// Moves the outer cuts of channels towards each other where no blade holds them: in front of a splitter and
// behind the blades.
#pragma once

#include "platform/tpengine/impeller/krballoncontourcollisionchecker.h"
#include "platform/tpengine/impeller/krimpellerlayer.h"
#include "platform/tpengine/impeller/krtoolpositioncreator.h"

namespace RotConfSpace {

class krSplitterCutShifter {
 public:
  // Over the distance, in t, cuts go over from their wall to their new place, or as far as the blades let the
  // ball. Without blades it goes all the way.
  krSplitterCutShifter(const misc::krAutoPointer<krToolPositionCreator>& creator, double distance,
                       const misc::krAutoPointer<krBallOnContourCollisionChecker>& blades = {})
      : creator_(creator), distance_(distance), blades_(blades) {}

  // The widths of the channels must have been measured; else a krException is raised.
  void ShiftCuts(krImpellerLayer& layer) const;

 private:
  // A channel that has room for one cut only gets it in its middle.
  void ShiftOneCut(krRoughingArea& area) const;
  void ShiftSeveralCuts(krRoughingArea& area, uint64_t cutCount) const;
  void SetAngle(krToolPosition& position, double angle) const;

  misc::krAutoPointer<krToolPositionCreator> creator_;
  double distance_;
  misc::krAutoPointer<krBallOnContourCollisionChecker> blades_;
};

}  // namespace RotConfSpace
