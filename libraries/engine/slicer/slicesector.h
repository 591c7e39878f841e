// Slices bodies that repeat themselves round a periodic layer: one sector serves the others.
#pragma once

#include "engine/slicer/krslicer.h"

namespace RotConfSpace {

// As krSlicer::CreateRotaryConfigurationSpace does, for a body that has so many equal sectors. It needs a
// collision check.
KR_EXPORT void SliceSector(const krSlicerParams& params, int sectorCount, krRotaryConfigurationSpace& space,
                           const krSlicer::Progress& progress = {});

}  // namespace RotConfSpace
