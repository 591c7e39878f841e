// Dimensions that fit every revolved tool of the tests.
#pragma once

#include "cadcam/tools/krtypedrevolvedtool.h"
#include "cadcam/tools/tests/toolcases.h"

namespace cadcam::test {

// Diameter 10; flutes end at 20, the shoulder at 40, the arbor at 50 and the holder at 90.
inline krTypedRevolvedTool::Dimensions MakeDimensions() {
  return {
      kMetric, 10, 20, 40, CreateCylindricalHolder(30, 40, kMetric), CreateCylindricalArbor(8, 10, kMetric)};
}
// The same with a shank of diameter 9 from 25 on.
inline krTypedRevolvedTool::Dimensions MakeDimensionsWithShank() {
  return MakeDimensions().WithShoulder(9, 25);
}

}  // namespace cadcam::test
