// Borders of a face, given in space, become closed loops in the parameter plane of its surface.
#pragma once

#include "nurbs/kit/kitdropcurve.h"

namespace kit {

// The loop around the largest area of the parameter plane comes first.
KR_EXPORT void PutOutlineFirst(std::vector<Curve>& loops);

struct DroppedLoops {
  std::vector<Curve> loops;  // closed; the largest one first
  // One of them is the outline; else all are holes in the whole surface.
  bool hasOutline = true;
  // Loops reach across a seam of the closed surface. The holes then lie inside the outline, which may go on
  // for more than one period.
  bool leavesDomain = false;
  DropDistances distances;  // the largest ones of any curve
};

// The curves of a loop follow each other; the surface is on the left of the outline. Loops that can't be
// dropped are left out. Borders that run once round a closed surface are joined: two make one loop, and a
// single one is closed along the surface's border or its pole. The line between them keeps off holes and
// notches; where it can't, the holes in its way become part of the loop. On balls and rings, which have no
// border of their own, loops that all run clockwise are holes. Where holes lie across a seam of a surface
// without an outline, it gets one. NotWithinTolerance when nothing is left, or not the largest one of loops
// with an outline.
KR_EXPORT Result<DroppedLoops> DropLoops(const Surface& surface, std::span<const std::vector<Curve>> loops,
                                         bool hasOutline, double tolerance);

}  // namespace kit
