// Closes small gaps in contours of lines and arcs, and draws flat arcs as lines. Other elements raise "Not
// implemented" where no more is said.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"

namespace cadcam::kr2dContourCleaner {

// Joins the ends of neighbours that lie within the tolerance of each other; the first and the last element
// are neighbours too. Lines are redrawn to the ends of their neighbours. Arcs stay on their circle: one that
// has a gap is cut back a little and joined by a short line. A single arc that is almost a full circle
// becomes one, and a single arc without a radius is removed. A tolerance of 0 or less raises.
KR_EXPORT void SnapEndPoints(kr2dContour<double>& contour, double tolerance);

// Replaces arcs by their chords where the squares of both lengths differ by no more than the tolerance
// squared.
KR_EXPORT void ReplaceFlatArcsByLines(kr2dContour<double>& contour, double tolerance);
// Replaces arcs up to a half circle by their chords where they leave them by less than 0.001 and by less than
// a thousandth of the radius.
KR_EXPORT void ReplaceArcsNearTheirChords(kr2dContour<double>& contour);

}  // namespace cadcam::kr2dContourCleaner
