// Reads the positions of posted toolpaths from binary files of any version. Other programs write them.
#pragma once

#include "cadcam/toolpath/kraxisposition.h"
#include "misc/streams/krbasictypes.h"

namespace cadcam {

// Unknown kinds raise 2637.
misc::krAutoPointer<krExtendedMoveAttribute> ReadExtendedMoveAttribute(misc::krBIBasicTypes& basic,
                                                                       uint32_t version);
krAxisPosition ReadAxisPosition(misc::krBIBasicTypes& basic, uint32_t version);

}  // namespace cadcam
