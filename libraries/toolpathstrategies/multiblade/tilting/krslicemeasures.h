// What a tilted slice is worth. Slices that were tilted once more, in another way, take the place of what
// they were if they are better; what is better depends on why it was tried.
#pragma once

#include <cstddef>

#include "toolpathstrategies/multiblade/cuts/krslice.h"

namespace RotConfSpace {

struct krSliceMeasures {
  // Writes heights. For the short way see sharpturns.h.
  krSliceMeasures(const krSlice& slice, double shortWay);

  bool isTorn;
  size_t pieces;
  double length, sharpestTurn, shortWay;
};

// In all of these the slice was tilted `then`, after it was as it is `now`.

// Whether it has lost something by it.
bool IsMoreTorn(const krSliceMeasures& then, const krSliceMeasures& now);
// The same, places at its ends left out. Between two pieces the ball leaves less than between two layers, if
// they lie that close.
bool IsShorter(const krSliceMeasures& then, const krSliceMeasures& now);

// Among slices of a channel.
bool IsBetterBetweenOthers(const krSliceMeasures& then, const krSliceMeasures& now);
// On maps that show narrower ways between obstacles.
bool IsBetterOnFinerMaps(const krSliceMeasures& then, const krSliceMeasures& now);
// Along the way of a flat tip. How sharply the tip turns has to be asked, too.
bool IsAsWholeAlongTip(const krSliceMeasures& then, const krSliceMeasures& now);
// Near the directions that were given. Whether it leans away from them less has to be asked, too.
bool IsAsGoodNearGiven(const krSliceMeasures& then, const krSliceMeasures& now, bool keepsEnds);
// With more of what was given turned.
bool IsBetterTurned(const krSliceMeasures& then, const krSliceMeasures& now);

}  // namespace RotConfSpace
