// Rebuilds contours that are made of many short pieces.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"

namespace cadcam::krParallelSegmentsEliminator {

// Draws chains of straight pieces, short and flat arcs among them, with the fewest lines that stay within the
// tolerance, and merges arcs that follow each other on one circle. Polylines and contours among the elements
// are dissolved. A closed contour of lines alone may start at another corner unless the seam is kept. A
// contour with gaps raises.
KR_EXPORT void Eliminate(kr2dContour<double>& contour, double tolerance, bool keepSeam);

}  // namespace cadcam::krParallelSegmentsEliminator
