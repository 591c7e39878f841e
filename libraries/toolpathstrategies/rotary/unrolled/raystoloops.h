// The slicer's answer in the unrolled plane: around which areas the tool collides.
#pragma once

#include <list>

#include "engine/slicer/krrotaryconfigurationspace.h"
#include "toolpathstrategies/rotary/unrolled/wrappedplane.h"

namespace kr::Rotary {

// Outlines in angle space, clockwise around the areas. Where one crosses the seam it is a chain that ends
// there and goes on at the other side. Areas all round have a line around the axis at either end. Outlines
// keep a little off the rays on which the tool is free: what is free on a single ray has a width, too. What
// is shorter than the tolerance at the radius is left out.
Loops RaysToLoops(const std::list<RotConfSpace::krRay>& rays, double radius, double tolerance);

}  // namespace kr::Rotary
