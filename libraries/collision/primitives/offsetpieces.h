// Grows and shrinks the pieces of a tool.
#pragma once

#include "collision/primitives/krcolltoolpart.h"
#include "collision/primitives/krcolltoolpartssettings.h"

namespace cc {

struct krOffsetRules {
  // Every piece grows flat on all sides, also towards its neighbours. Doesn't count for tools that shrink.
  bool isRough = false;
};

// Appends the pieces that cover those of the source, grown by the offsets: nothing for a piece that vanishes.
// Offsets of 0 raise; so do those of which a shape can't take different ones across and along the axis, or at
// its two ends.
KR_EXPORT void OffsetPrimitiveVector(const krPrimitiveVector& source, const krCollPartOffsets& offsets,
                                     const krOffsetRules& rules, krPrimitiveVector& result);

// The part with all its lists grown, or the part itself for offsets of 0. Solids grow at least as far along
// the axis as across it.
KR_EXPORT krCollToolPart OffsetPart(const krCollToolPart& part, const krCollPartOffsets& offsets,
                                    const krOffsetRules& rules);

}  // namespace cc
