// Comparison of single moves.
#pragma once

#include "cadcam/toolpath/krcncmove.h"

namespace cadcam::krMovesCompMethods {

// True when both moves are of the same kind, their positions lie nearer than the tolerance, and the cosine of
// the angle between their orientations exceeds the limit. 6-axis moves also compare their sides in this way,
// or have none. Marks and all other data are not looked at: a marked move equals one without mark.
KR_EXPORT bool ExactCompare(const krCNCMove& a, const krCNCMove& b, double tolerance, double cosineLimit);

}  // namespace cadcam::krMovesCompMethods
