// Where a part is free all round, one helix takes the place of separate passes.
#pragma once

#include <utility>

#include "toolpathstrategies/rotary/unrolled/clipsegments.h"

namespace kr::Rotary {

struct HelixSettings {
  using Range = std::pair<double, double>;
  Range work;                // along the axis
  Range limits;              // bands reach no farther than this
  double minimumLength = 0;  // of a band along the axis; shorter ones are left to the passes
  double pitch;
  double overlap = 0;  // by which a band stands for passes that lie beyond its ends
  // Up to here beside a band the helix and the first offset, along the walls, clear all that the others
  // would.
  double reach = 0;
  // The first offset stays whole where it enters a band for less than the gap length.
  Geometry::ContourTrim wallTrim{.gapLength = 0, .radius = 1};
};

struct HelicalSections {
  Loops helices;  // those that begin or end inside the work have a ring there
  // The ends inside the work, where the tool must ramp into the material.
  std::vector<Point> rampPlaces;
};

// Finds the bands inside the boundary that none of its loops enters, and removes them from the offsets. All
// in angle space. A range that ends below its start raises, and so does a pitch that isn't positive.
HelicalSections CreateHelicalSections(Offsets& offsets, const Loops& boundary, const HelixSettings& settings);

}  // namespace kr::Rotary
