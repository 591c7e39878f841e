// Cuts arcs where they turn back along an axis, so that every piece rises or falls steadily in x and in y.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"

namespace cadcam {

// The pieces in the order of travel. They join exactly; where one would have a chord no longer than the
// tolerance, the arc stays whole.
KR_EXPORT std::vector<kr2dArc<double>> SplitArc(const kr2dArc<double>& arc, double tolerance);

// A contour of the pieces and of copies of the lines and points. Polylines and contours among the elements
// raise "Not implemented". Without a tolerance it is 1e-12 of the contour's scale.
KR_EXPORT kr2dContour<double> SplitContour(const kr2dContour<double>& contour, double tolerance);
KR_EXPORT kr2dContour<double> SplitContour(const kr2dContour<double>& contour);

}  // namespace cadcam
