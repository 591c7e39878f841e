// Writes toolpaths: their passes down to the single moves, then the markers and reports of the moves.
#pragma once

#include "cadcam/toolpath/krtoolpath.h"
#include "misc/streams/krbasictypes.h"

namespace cadcam {

// The marks of marked moves are not stored, nor are markers of type 4. Moves of no known kind raise 2637, and
// a helix without moves raises.
void WriteToolPath(misc::krBOBasicTypes& basic, const krToolPath& toolPath);

}  // namespace cadcam
