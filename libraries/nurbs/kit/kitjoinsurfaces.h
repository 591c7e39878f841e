// One surface in place of several that meet edge to edge.
#pragma once

#include "nurbs/kit/kitsurface.h"

namespace kit {

// The first surface takes in the one whose border comes closest to its own, again and again until one is
// left. Untrimmed borders count, each from end to end; poles don't. The tolerance is how far they may be
// apart, and is shared out between the joints. Borders that run alike are joined without changing the
// surfaces, others within the tolerance. InvalidInput without surfaces, NotWithinTolerance where two don't
// meet.
KR_EXPORT Result<Surface> JoinSurfaces(std::span<const Surface> surfaces, double tolerance);

// The surface itself, or one within the tolerance where its degree in u is above 3; NotWithinTolerance where
// that can't be had.
KR_EXPORT Result<Surface> MakeCubicInU(const Surface& surface, double tolerance);

}  // namespace kit
