// Borders in the parameter plane of a closed surface become its outline and holes.
#pragma once

#include "nurbs/kit/kitdroploops.h"
#include "nurbs/kit/kitunrolledsurface.h"

namespace kit {

// A border that runs once round the surface, along u for k = 0 and along v for k = 1, and ends a period from
// where it starts. The surface is on its left.
struct Rim {
  Curve curve;
  int k = 0;
  bool isForward = false;
};

// Closes the loops, and joins them with the rims as DropLoops tells. False for rims that don't bound a single
// piece of the surface, and where holes leave no place to cut it open.
bool CutOpen(const UnrolledSurface& surface, std::vector<Rim> rims, DroppedLoops& result);

}  // namespace kit
