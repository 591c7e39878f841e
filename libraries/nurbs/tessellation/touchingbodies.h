// Tells bodies apart that touch along their borders.
#pragma once

#include <cstdint>
#include <vector>

#include "mathdef/krtpoint.h"
#include "misc/krdisjointsets.h"

namespace lattix {

// At a place where borders run along each other.
struct MeetingSurface {
  uint32_t surface;
  // Unit vectors: out of the body, and from the border into the surface.
  cadcam::krTPoint3d<double> normal, inwards;
};

// Joins the surfaces of each body. Two that meet alone belong together. Where bodies touch, more of them
// meet: those that are left when other bodies have their two belong together. If that doesn't tell, what lies
// behind the surfaces does.
void JoinBodies(std::vector<std::vector<MeetingSurface>> meetings, misc::krDisjointSets& bodies);

}  // namespace lattix
