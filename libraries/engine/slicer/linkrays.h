// How the outlines of colliding areas run between two neighbouring rays.
#pragma once

#include <vector>

#include "engine/slicer/krrotaryconfigurationspace.h"

namespace RotConfSpace {

// A stretch along u where the tool collides on one of two rays only. An outline comes from one end and leaves
// by the other; where both lie on the same ray it turns back between the rays.
struct krRayDifference {
  const krPosition *left, *right;
  bool TurnsBack() const { return left->ray == right->ray; }
};

// In rising u; one that reaches across the ends of the layer's range comes last.
std::vector<krRayDifference> FindDifferences(const krRay& lower, const krRay& upper);

// Links the positions of two rays, in place of whatever linked them upwards and downwards before.
void LinkRays(krRay& lower, krRay& upper);

// Whether the tool collides on the ray just before its first position, and everywhere on a ray without any.
bool CollidesAtStart(const krRay& ray);
// Whether the tool collides at a place on the ray, the ends of intervals included.
bool CollidesAt(const krRay& ray, double u);

}  // namespace RotConfSpace
