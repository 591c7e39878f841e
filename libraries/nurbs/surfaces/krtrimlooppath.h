// Joins the curves of a trim loop in the parameter plane of their surface.
#pragma once

#include "nurbs/kit/kitunrolledsurface.h"

// The curves come in the order of the loop, each in either direction, and may be given in another period of a
// closed surface. Gaps that the surface doesn't have are bridged: along a pole, along a seam, or across the
// surface to its pole where the loop runs once round it. Gaps wider than the tolerance, in the parameters and
// on the surface, raise "Curves of the loop are not properly connected because of gaps.".
kit::Curve JoinTrimLoop(const kit::Surface& surface, const std::vector<kit::Curve>& curves, double tolerance);

// Moves an inner loop by whole periods to the outer one. Raises the same where there is none that fits.
void MoveToOuterLoop(const kit::Surface& surface, kit::Curve& inner, const kit::Curve& outer);
