// Cuts a blade into layers from hub to shroud.
#pragma once

#include "cadcam/mesh/kropenmesh.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"
#include "meshtools/slicing/krrotaryslicenotoolparams.h"

namespace meshtools {

struct krBladeSlicingInput {
  krMeshPointer blade;
  // The same blade with vertex normals, open along hub and shroud.
  misc::krAutoPointer<cadcam::krOpenMesh> preparedBlade;
  const cadcam::krTCylCoordSpace<double>& space;
  // Given as (radius, height) and running the same way, with the blade to the hub's right.
  misc::krAutoPointer<cadcam::kr2dPolyLine<double>> hub, shroud;
  double tolerance;
};

// Where to cut, from 0 at the hub to 1 at the shroud: closer where the blade is bent from one to the other,
// and at least every tenth.
KR_EXPORT std::vector<double> DetermineRotarySlicingSteps(const krBladeSlicingInput& input);

// All layers, the first along the line in which the blade meets the hub, and the last along the shroud.
// Raises where the blade doesn't reach the hub.
KR_EXPORT krRotarySliceNoToolResult SliceBlade(const krBladeSlicingInput& input);

}  // namespace meshtools
