// The local frames of the primitive solids, as matrices that map local to world coordinates.
#pragma once

#include "cadcam/shapes/kr3dshape.h"
#include "mathdef/krmatrix.h"

namespace cadcam {

// The axes run along the edges, the origin is the centre. A rotation axis of length 0 raises 2189.
KR_EXPORT krMatrix<double, 4, 4> GetFrame(const krBox<double>& box);
// The y axis runs from the first to the second centre, the origin is the middle between them.
KR_EXPORT krMatrix<double, 4, 4> GetFrame(const krCenterlineShape<double>& shape);
KR_EXPORT krMatrix<double, 4, 4> GetFrame(const krClosedTorus<double>& torus);

}  // namespace cadcam
