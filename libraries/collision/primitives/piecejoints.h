// What the pieces of a tool know of their neighbours.
#pragma once

#include "collision/primitives/converttool.h"

namespace cc {

// Takes the full shape in place of each cut piece whose rest lies within its part: it is checked faster.
KR_EXPORT void CompleteCutPieces(krCollToolParts& parts);

// Marks the ends that grow round: where the side of the tool bends inwards, and where it would leave the next
// part, which needn't be checked. The upper end of the tool has none.
void MarkFreeRims(krCollToolParts& parts);

}  // namespace cc
