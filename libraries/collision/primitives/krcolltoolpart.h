// One part of a tool, such as its holder, as pieces.
#pragma once

#include "collision/primitives/krprimitivevector.h"

namespace cc {

struct krCollToolPart {
  std::vector<krPrimitiveVector> vectors = {};
  krTolerance tolerance;
  bool isActive = true;  // takes part in the checks
};

// What of the part lies between two heights above the tool tip, moved up by the shift. Lenses are never cut.
KR_EXPORT void ClipToolPartSlot(krCollToolPart& part, double shift, double minZ, double maxZ);

}  // namespace cc
