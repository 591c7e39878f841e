// Files that hold one tool, for inspection.
#pragma once

#include "cadcam/tools/krtool.h"
#include "misc/krbinstream.h"

namespace cadcam {

KR_EXPORT void WriteToolFile(misc::krBinOutputStream& stream, const krTool& tool);

}  // namespace cadcam
