// Tidies the straight parts of half-profiles. The items of a profile are lines, arcs and points here.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"

namespace cadcam::krRevolvedProfileNormalization {

// Replaces lines that run out and back by the line between their ends. Unless forced to, it keeps those that
// the profile needs for its extent, and those whose outer end no other item reaches.
void RemoveOverlappingLines(kr2dContour<double>& profile, double tolerance, bool force);

// Makes one line of consecutive lines that go straight on, within the tolerance. Items up to the tolerance
// are left out, and points are joined by lines. Wider gaps stay.
kr2dContour<double> MergeCollinearLines(const kr2dContour<double>& profile, double tolerance);

}  // namespace cadcam::krRevolvedProfileNormalization
