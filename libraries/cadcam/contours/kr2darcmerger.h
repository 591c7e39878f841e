// Replaces arcs that follow each other on one circle by a single arc.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"

namespace cadcam::kr2dArcMerger {

// Whether one arc can replace the first followed by the second: it lies within the tolerance of both, and
// starts and ends exactly where they do. The arc is written to merged, which else stays as it is.
KR_EXPORT bool IsPossibleToMergeArcs(const kr2dArc<double>& first, const kr2dArc<double>& second,
                                     double tolerance, kr2dArc<double>& merged);

// Merges runs of arcs; lines between keep them apart. Other curves raise "Not implemented".
KR_EXPORT void MergeArcs(std::vector<kr2dContour<double>::Element>& geometries, double tolerance);

// A copy of the contour in which arcs on one circle are merged. Now and then rounding keeps two of them
// apart, more often far from the origin: MergeArcs joins them with a billionth of the radius as tolerance.
// Unless the start is kept, a closed contour of three elements or more starts where no run of arcs is cut.
KR_EXPORT kr2dContour<double> MergeContourArcs(const kr2dContour<double>& contour, bool keepStart);

}  // namespace cadcam::kr2dArcMerger
