// Lays smooth surfaces through the cuts of blades.
#pragma once

#include "meshtools/blades/krplainspline.h"
#include "meshtools/slicing/krrotaryslicenotoolparams.h"

namespace meshtools {

struct krSplineConversionOptions {
  size_t intervals = 50;  // along each cut, at least; more where it bends
  double tolerance = 0;   // between the points of the grid, and between cuts that count as one
};

// One surface for each blade, or for each of its sides. u is the length along the cuts and v the layers'
// value. Normals look out of blades that close along u, and else to the side that most of the mesh's normals
// look to. Raises where a blade misses a layer.
KR_EXPORT std::vector<misc::krAutoPointer<const krPlainSpline>> ConvertCutsToSplines(
    const krRotarySliceNoToolResult& cuts, const krSplineConversionOptions& options);

}  // namespace meshtools
