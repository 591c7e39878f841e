// Writes tools: a type code, the tool's own values, then the solids of its arbor and holder.
#pragma once

#include "cadcam/binary/krbohelper.h"
#include "cadcam/toolparts/krtool.h"

namespace cadcam {

class KR_EXPORT krBOTools {
 public:
  explicit krBOTools(misc::krBinOutputStream& stream, bool compact = false) : helper_(stream, compact) {}

  krBOTools& operator<<(const krTool& tool);

 private:
  krBOHelper helper_;  // numbers the meshes of tools apart from the file's other meshes
};

}  // namespace cadcam
