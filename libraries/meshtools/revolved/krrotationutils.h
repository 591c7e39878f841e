// The turn between two directions.
#pragma once

#include "mathdef/krtpoint.h"

namespace cadcam::krRotationUtils {

struct krAxisAndAngle {
  krTPoint3d<double> axis;  // unit length
  double degrees = 0;
};

// The rotation that carries the destination direction onto the source direction, as
// krMatrix::SetRotationAroundAxis takes it. The directions need no unit length; zero ones raise.
KR_EXPORT krAxisAndAngle CalculateRotationAxisAndAngleInDegrees(
    const krTPoint3d<double>& destinationDirection, const krTPoint3d<double>& sourceDirection);

}  // namespace cadcam::krRotationUtils
