// The points of a section, and how the gaps between its open lines are closed.
#pragma once

#include <cstdint>
#include <vector>

#include "mathdef/krtpoint.h"

namespace meshtools {

// Where an edge of the mesh goes through the plane.
struct krSectionPoint {
  static constexpr uint32_t kNone = 0xFFFFFFFF;

  bool IsEnd() const { return previous == kNone || next == kNone; }
  // Where a walk goes on that came from another point, whichever way the line runs.
  uint32_t GetNextFrom(uint32_t cameFrom) const { return previous != cameFrom ? previous : next; }

  cadcam::krTPoint3d<double> point;
  uint32_t previous = kNone, next = kNone;  // neighbours in the line
};

// Joins the nearest ends first, as long as they are nearer than the tolerance. With keepDirection only a
// point without next is joined to one without previous.
void JoinSectionEnds(std::vector<krSectionPoint>& points, double tolerance, bool keepDirection);

}  // namespace meshtools
