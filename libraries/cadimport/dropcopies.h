// Lines that were drawn twice.
#pragma once

#include <vector>

#include "nurbs/curves/krcurveint.h"

// Leaves one of equal curves, whichever way they run: an outline that is joined from its curves would turn
// back at a copy. Closed outlines that were drawn in one go stay whole, also where they share a part of their
// way. Others share one that begins and ends where three different curves meet.
void DropCopies(std::vector<krCurveInt>& curves);
