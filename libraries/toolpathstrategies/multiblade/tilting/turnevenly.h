// The tilt path for cuts along which the tool would have to turn too fast from one target to the next.
#pragma once

#include <optional>

#include "toolpathstrategies/multiblade/tilting/krcutmaps.h"
#include "toolpathstrategies/multiblade/tilting/krevenwish.h"

namespace RotConfSpace {

// Where a tool leaves a cut and comes back turned, it loses time and may leave a mark. That costs as much as
// to lean by 60 degrees on this part of the wheel's size.
inline constexpr double kParting = 0.5;

// What is known of the even paths that a cut had.
struct krEvenTurns {
  bool isFound = false;
  // In so many steps the tool passes a short way; where it has to turn faster, it takes more of them. As maps
  // don't grow, what failed before isn't tried again.
  int steps = 1;
  // Whether it may turn through directions that the samples before and behind have both blocked. Mostly it
  // would leap over something there; but what is free may also be narrow, and move on fast.
  bool mayLeap = false;
  // Where it costs less to leave the cut and come back turned than to lean on. The cut is to be parted there,
  // and has no path yet. Only cuts that stay near given directions are.
  struct Parting {
    double end, start;  // heights of the first part's end and of the other one's start; mostly the same
  };
  std::optional<Parting> parting{};
};

// Of all paths through the maps of the samples that turn evenly, the one that leaves the lead and the targets
// least. False, and nothing changed, when there is none. A cut that had one before, and whose maps have
// changed a little, keeps near it.
bool TurnEvenly(krCutMaps& maps, const krEvenWish& wish, krCut& cut, bool isClosed, krEvenTurns& turns);

}  // namespace RotConfSpace
