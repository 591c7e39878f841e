// Leaves out points at which a machine would slow down for nothing.
#pragma once

#include "engine/cuts/tpcuts.h"

struct krShortMoves {
  double length;          // moves up to here are short
  double tolerance;       // by which no place of the tool may leave its way
  double toolLength;      // over which the tolerance holds
  double maxAngleChange;  // in radians, on one move; 0 sets no limit
  double maxLength = 0;   // of one move; 0 sets no limit
};

// Where a short move begins or ends on the straight way between its neighbours, that point leaves the
// contour. Both ends of the contour stay, and so do points at which the feed rate or a mark changes.
void MergeShortMoves(const krShortMoves& options, CContour& contour);
