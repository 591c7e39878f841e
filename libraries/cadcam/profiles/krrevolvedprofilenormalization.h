// Gives half-profiles of bodies of revolution one tidy form.
//
// A half-profile is a contour in the plane of the axis; x is the radius and y the height. A normalized one
// consists of lines and arcs that meet exactly, none of them shorter than the tolerance, without straight
// runs in pieces and without lines that run out and back. It has no negative radii and runs
// counter-clockwise. Where the body reaches the axis the profile is open and goes from the axis up and back
// to it; otherwise it is closed and starts at its lowest point of smallest radius.
#pragma once

#include <cstddef>
#include <cstdint>

#include "cadcam/geometry/kr2dcontour.h"

namespace cadcam::krRevolvedProfileNormalization {

// Normalizes in place; items that other contours share may be reversed. False when the result still crosses
// itself or has gaps; notes on that go to the debug output. The depth is that of the composition which asks.
KR_EXPORT bool Normalize(kr2dContour<double>& profile, double tolerance, uint32_t depth = 0);
// A normalized copy, or as near to one as could be made.
KR_EXPORT kr2dContour<double> ToNormedProfile(const kr2dContour<double>& profile, double tolerance);

// Steps that the composition and the validation of profiles share.

// Removes lines that run out and back (see krprofilelines.h) and joins consecutive collinear ones.
void MergeSegments(kr2dContour<double>& profile, double tolerance, bool force, uint32_t depth);
// The item that starts leftmost, then lowest; of equal ones the last.
size_t FindLowestLeftStartItem(const kr2dContour<double>& profile, double tolerance);
// Start a closed profile at its leftmost point, the lowest or the highest one there. False for an open one.
bool RotateToLowestLeftStart(kr2dContour<double>& profile, double tolerance);
bool RotateToHighestLeftStart(kr2dContour<double>& profile, double tolerance);

}  // namespace cadcam::krRevolvedProfileNormalization
