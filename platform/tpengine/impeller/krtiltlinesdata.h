// How tools are tilted along a blade: its tilt rail.
#pragma once

#include "platform/tpengine/job/krimpellertiltdata.h"

namespace RotConfSpace {

struct krTiltLinesData {
  // Where tools stand, by their places on the blade.
  krBladeBothSidesTiltInfo<krTiltPosition> railPositions;
};

}  // namespace RotConfSpace
