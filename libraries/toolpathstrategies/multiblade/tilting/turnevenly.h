// The tilt path for cuts along which the tool would have to turn too fast from one target to the next.
#pragma once

#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"

namespace RotConfSpace {

// What is known of the even paths of a cut.
struct krEvenTurns {
  bool isFound = false;
  // In so many steps the tool passes a short way; where it has to turn faster, it takes more of them. As maps
  // don't grow, what failed before isn't tried again.
  int steps = 1;
  // Whether it may turn through directions that the samples before and behind have both blocked. Mostly it
  // would leap over something there; but what is free may also be narrow, and move on fast.
  bool mayLeap = false;
  bool staysNearGiven = false;       // by the directions that the positions had, not by their targets
  const krTipWay* tipWay = nullptr;  // along which the tool turns evenly; without one, along its ball's
  // By which the lead may leave its limits, in radians, where nothing else lets the tool turn evenly.
  double leadSlack = 0;
};

// Of all paths through the maps of the samples that turn evenly, the one that leaves the lead and the targets
// least. False, and nothing changed, when there is none. A cut that had one before, and whose maps have
// changed a little, keeps near it.
bool TurnEvenly(const krNewTilter& tilter, krCut& cut, krPositionTiltInfos& infos, bool isClosed,
                krEvenTurns& turns);

}  // namespace RotConfSpace
