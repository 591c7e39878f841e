// Whether a run of moves is still a helix when one more is put into it.
#pragma once

#include "cadcam/geometry/createarc.h"
#include "cadcam/toolpath/krcncmove.h"

namespace cadcam {

// A helix and the moves at its ends. Between them the orientation turns evenly.
struct krHelixOfMoves {
  const geoDef::Helix3d& helix;
  const misc::krAutoPointer<krCNCMove>& start;
  const misc::krAutoPointer<krCNCMove>& last;
  double distanceTolerance;  // exclusive
  double angleCosine;        // of the angle by which an orientation may differ
};

// True when the new move lies on the helix, and so do the middles between it and both neighbours. Moves of
// different kinds raise.
KR_EXPORT bool IsInsertionOnHelix(const krHelixOfMoves& run, const misc::krAutoPointer<krCNCMove>& move,
                                  const misc::krAutoPointer<krCNCMove>& previous,
                                  const misc::krAutoPointer<krCNCMove>& next);

}  // namespace cadcam
