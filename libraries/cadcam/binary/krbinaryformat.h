// What a reader must know of the file that it reads records from.
#pragma once

#include "misc/streams/krbasictypes.h"

namespace cadcam {

struct krBinaryFormat {
  uint32_t version = misc::krBinaryVersion::Current;
  misc::krBinaryWidths widths{};

  // Version 921 was written by a branch that lacked what had come shortly before.
  bool IsFrom(uint32_t first) const { return version >= first && version != 921; }
};

}  // namespace cadcam
