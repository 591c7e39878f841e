// Grows a part of a tool that is given as a solid.
#pragma once

#include "collision/primitives/krcolltoolpartssettings.h"
#include "collision/primitives/krprimitivevector.h"

namespace cc {

// The pieces of the solid with its half-profile grown by the offsets across the axis, which may change evenly
// from its bottom to its top; corners grow round. Empty if nothing is left of it. Of a mesh the lower offset
// counts: it stands lower by it and collides with what comes nearer than twice as much, or farther if the
// offset along the axis is larger. Other solids raise.
KR_EXPORT krPrimitiveVector OffsetSolid(const krPlacedSolid& solid, const krCollPartOffsets& offsets,
                                        const krTolerance& tolerance);

}  // namespace cc
