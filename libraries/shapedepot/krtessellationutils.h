// How fine NURBS surfaces should become meshes for a calculation.
#pragma once

#include "cadcam/toolparts/krtool.h"
#include "nurbs/surfaces/krtessellator.h"

class kr5axParams;

struct KR_EXPORT krTessellationUtils {
  // Depends on the calculation method. Port machining needs the tool, too: one that does not revolve leaves
  // the settings as they were. Raises misc::krException for methods that have no such settings.
  static void GetOptimumTessellationSettings(const misc::krAutoPointer<cadcam::krTool>& tool,
                                             const kr5axParams& params,
                                             krTessellator::TessellationParams& settings);
};
