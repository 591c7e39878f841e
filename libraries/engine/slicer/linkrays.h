// How the outlines of colliding areas run between two neighbouring rays.
#pragma once

#include "engine/slicer/krrotaryconfigurationspace.h"

namespace RotConfSpace {

// Links the positions of two rays, in place of whatever linked them upwards and downwards before.
void LinkRays(krRay& lower, krRay& upper);

// Whether the tool collides on the ray just before its first position, and everywhere on a ray without any.
bool CollidesAtStart(const krRay& ray);
// Whether the tool collides at a place on the ray, the ends of intervals included.
bool CollidesAt(const krRay& ray, double u);

}  // namespace RotConfSpace
