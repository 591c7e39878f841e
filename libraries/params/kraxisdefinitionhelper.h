#pragma once

#include "params/kraxisdefinition.h"

struct krAxisDefinitionHelper {
  // The direction that a definition stands for, in the length in which it was given.
  static const cadcam::krTPoint3d<double>& ComputeDirection(const krAxisDefinition& axis) {
    return axis.GetSyncronizedDirection();
  }
};
