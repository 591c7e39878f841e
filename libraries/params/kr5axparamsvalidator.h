// Checks of machining parameters that are asked one by one.
#pragma once

#include "platform/os/krexport.h"

class krTriangleMeshBasedTpCalcParams;
namespace cadcam {
class krTool;
}

struct KR_EXPORT kr5axParamsValidator {
  // Rest roughing cuts what a former tool left. False when that tool can't be, or is smaller than this one,
  // which must be a body of revolution. Without rest roughing there is nothing to be wrong.
  static bool AreRestRoughingToolParamsValid(const krTriangleMeshBasedTpCalcParams& params,
                                             const cadcam::krTool& tool);
};
