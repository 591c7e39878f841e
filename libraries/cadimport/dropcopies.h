// Lines that were drawn twice.
#pragma once

#include <vector>

#include "nurbs/curves/krcurveint.h"

// Leaves one of equal curves, whichever way they run: an outline that is joined from its curves would turn
// back at a copy. Closed outlines that share a part of their way keep it twice. Such parts begin and end
// where three different curves meet.
void DropCopies(std::vector<krCurveInt>& curves);
