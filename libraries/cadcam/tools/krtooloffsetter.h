// Tools whose surface lies at a distance from that of another tool.
#pragma once

#include "cadcam/toolparts/krtool.h"

namespace cadcam::krToolOffsetter {

// Grows the tool by a positive offset and shrinks it by a negative one. The new tool stands on its own tip:
// to stay in place it has to be put lower by the offset. The cutting edge of an end mill grows round, so that
// a bull-nose mill results. A part too thin for the shrink shrinks as far as it can, down to the tolerance,
// and so does the whole tool when its cutting part is too thin. Takes end, bull-nose, ball and taper mills;
// others raise 2020.
KR_EXPORT misc::krAutoPointer<krTool> OffsetTool(const misc::krAutoPointer<krTool>& tool, double offset,
                                                 double tolerance);

}  // namespace cadcam::krToolOffsetter
