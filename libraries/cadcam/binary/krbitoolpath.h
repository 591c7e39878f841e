// Reads toolpaths from binary files of any version.
#pragma once

#include "cadcam/toolpath/krtoolpath.h"
#include "misc/streams/krbasictypes.h"

namespace cadcam {

// What the file's version doesn't store keeps the value of a new object; files without units give the
// toolpath those that it is constructed with. Unknown types of moves raise 2637, of sections and fits 2253.
krToolPath ReadToolPath(misc::krBIBasicTypes& basic, uint32_t version, measures::krUnitsFactory::Units units);

}  // namespace cadcam
