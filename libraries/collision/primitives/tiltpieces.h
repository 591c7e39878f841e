// The room that a tool needs to tilt.
#pragma once

#include <vector>

#include "collision/primitives/krprimitivevector.h"

namespace cc {

// Replaces the pieces of all lists by those that cover the tool after it has tipped by the angle, in degrees,
// in any direction about the edge on which its lowest piece stands. Lenses stay as they are. Without other
// pieces nothing changes.
KR_EXPORT void AddClearancePrimitives(const std::vector<krPrimitiveVector*>& lists, double angle);

}  // namespace cc
