// Files that hold nothing but a toolpath.
#pragma once

#include "cadcam/toolpath/krtoolpath.h"
#include "misc/streams/krbinstream.h"

namespace cadcam {

// The programs that write such files may put an older version into the header than the toolpath has; the flag
// takes it to be of the current one. A file that doesn't begin with the marker raises 2019, and damaged data
// leave the toolpath as it is.
KR_EXPORT void ReadBinaryToolPath(misc::krBinInputStream& stream, krToolPath& toolPath,
                                  bool useCurrentVersion);

}  // namespace cadcam
