// Lines on a mesh while they are put together: points that know their neighbours.
#pragma once

#include <cstdint>
#include <vector>

#include "mathdef/krtpoint.h"
#include "meshtools/joinsides.h"

namespace meshtools {

struct krLinkedPoint {
  bool IsEnd() const { return previous == kNone || next == kNone; }
  // Where a walk goes on that came from another point, whichever way the links run.
  uint32_t GetNextFrom(uint32_t cameFrom) const { return next != cameFrom ? next : previous; }

  cadcam::krTPoint3d<double> point;
  uint32_t previous = kNone, next = kNone;
};

// Whether a line leads from one end to the other over points that are all accepted.
template <class Accept>
bool LeadsTo(const std::vector<krLinkedPoint>& points, uint32_t start, uint32_t end, const Accept& accept) {
  uint32_t cameFrom = kNone, at = start;
  while (at != kNone && accept(at)) {
    if (at == end) return true;
    const uint32_t next = points[at].GetNextFrom(cameFrom);
    cameFrom = at;
    at = next;
  }
  return false;
}

// Whether a line leads from one end to the other and stays beside the straight way.
bool IsStraightLine(const std::vector<krLinkedPoint>& points, uint32_t start, uint32_t end,
                    double tolerance = 0.001);

// Joins the nearest ends first, as long as they are nearer than the tolerance. The two ends of a straight
// line stay apart. With keepDirection only a point without next is joined to one without previous; else such
// pairs are preferred.
void JoinLineEnds(std::vector<krLinkedPoint>& points, double tolerance, bool keepDirection);

// The numbers of the points along each line: open lines first, from an end without previous if there is one;
// then the closed ones, which end with their first point. Lines that were joined from several run as most of
// them did.
std::vector<std::vector<uint32_t>> CollectLines(const std::vector<krLinkedPoint>& points);

// The closed lines along the sides that a cut has opened, without their first point at the end. Open ones are
// closed where both ends, or those of several lines, are nearer to each other than the gap and keep the
// direction.
std::vector<std::vector<cadcam::krTPoint3d<double>>> CollectLoops(
    const std::vector<DirectedSide>& sides, const std::vector<cadcam::krTPoint3d<double>>& points,
    double gap);

}  // namespace meshtools
