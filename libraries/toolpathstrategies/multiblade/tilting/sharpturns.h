// Machines stand still and leave a mark where tools turn far on a short way. Closed cuts are looked at round
// their end, too: where they begin is chosen later.
#pragma once

#include <optional>

#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"

namespace RotConfSpace {

// The heights between which the tool turns.
struct krTurn {
  double from, to;
};
// The first one of an open cut, or the next one behind the end of another. The size is always the wheel's.
std::optional<krTurn> FindSharpTurn(double size, krCut& cut, double lastEnd = -1);
bool HasSharpTurn(double size, krCut& cut);

// Beside each sharp turn, lets further samples of the tilt path take all that is free. Returns whether there
// are any: the path is to be sought again then.
bool LoosenSharpTurns(double size, krCut& cut, krPositionTiltInfos& infos, bool isClosed);

// Spreads the turns of a cut that has a sharp one. Nothing is checked.
void LevelSharpTurns(double size, krCut& cut);

}  // namespace RotConfSpace
