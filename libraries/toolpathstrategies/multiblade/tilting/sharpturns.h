// Machines stand still and leave a mark where tools turn far on a short way. Closed cuts are looked at round
// their end, too: where they begin is chosen later.
#pragma once

#include <optional>
#include <vector>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krcut.h"

namespace RotConfSpace {

// Within a short way, which is this part of the wheel's size, or a millimetre on small wheels; on the
// smallest ones, the radius of the ball. Cuts are split where the tool turns on the spot; turns are spread
// before it comes to that.
inline constexpr double kShortWay = 0.01;
inline constexpr double kTurnOnTheSpot = 10 * mathdef::kDegToRad, kSharpTurn = 0.9 * kTurnOnTheSpot;
// Beside places without a free direction, pieces of fewer short ways may be overlooked.
inline constexpr double kShredWays = 3;

// The heights between which the tool turns.
struct krTurn {
  double from, to;
};
// The first one from a position of an open cut on that turns farther than the limit.
std::optional<krTurn> FindSharpTurn(double shortWay, krCut& cut, krCut::iterator from,
                                    double limit = kSharpTurn);
// All short ways of an open cut on which it turns on the spot, in their order. They overlap.
std::vector<krTurn> FindTurnsOnTheSpot(double shortWay, krCut& cut);
// How far the tool turns within the short way, at the most.
double GetSharpestTurn(double shortWay, krCut& cut, bool isClosed = false);
// The first position behind the middle of the sharpest turn, but never the cut's first one. None where no
// turn is farther than the limit.
std::shared_ptr<krToolPosition> FindMiddleOfSharpestTurn(double shortWay, krCut& cut, bool isClosed,
                                                         double limit);
inline bool HasSharpTurn(double shortWay, krCut& cut, bool isClosed) {
  return GetSharpestTurn(shortWay, cut, isClosed) > kSharpTurn;
}
inline bool HasSharpTurn(double shortWay, krCut& cut) {
  return HasSharpTurn(shortWay, cut, cut.EndsAtStart());
}

// Where the tool turns on the spot only to cut a shred beside a gap, the torn end comes earlier. The turns
// and the other end of the shred are heights of the cut. Returns whether it has lost something; two positions
// stay. What is left needn't turn towards the end that is lost: it's to be turned anew before the other end
// is asked.
bool LeaveTurnsToGap(const std::vector<krTurn>& turns, bool isAtStart, double shred, krCut& cut);

// Spreads the turns of a cut that has a sharp one. Nothing is checked.
void LevelSharpTurns(double shortWay, krCut& cut);

}  // namespace RotConfSpace
