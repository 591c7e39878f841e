// Files that hold one tool, for inspection.
#pragma once

#include "cadcam/toolparts/krtool.h"
#include "misc/streams/krbinstream.h"

namespace cadcam {

// The tag tells files of different origin apart and has four letters.
KR_EXPORT void WriteToolFile(misc::krBinOutputStream& stream, const krTool& tool, const char* tag = "KRTD");

}  // namespace cadcam
