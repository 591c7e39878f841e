// Grows a part of a tool that is given as a solid.
#pragma once

#include "collision/primitives/krcolltoolpartssettings.h"
#include "collision/primitives/krprimitivevector.h"

namespace cc {

// The pieces of the solid with its half-profile grown by the offsets across the axis, which may change evenly
// from its bottom to its top; corners grow round. Empty if nothing is left of it. A mesh keeps the larger of
// them as its clearance, and more on its way down if the offset along the axis is larger. It can't become
// smaller: it stands higher then. Other solids raise.
KR_EXPORT krPrimitiveVector OffsetSolid(const krPlacedSolid& solid, const krCollPartOffsets& offsets,
                                        const krTolerance& tolerance);

}  // namespace cc
