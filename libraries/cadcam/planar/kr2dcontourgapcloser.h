// Joins the elements of a contour exactly.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"

namespace cadcam::kr2dContourGapCloser {

// A contour of its own whose elements each start exactly where the one before ends. Points are left out, and
// so are elements that lead no farther than the tolerance: of a curve that consists of shorter ones some
// stay, so that it keeps its shape. Smaller gaps are closed by moving the ends of lines and, when arcs may be
// adjusted, of arcs; otherwise and for larger gaps a line is put in. A contour that ends within the tolerance
// of its start is closed exactly. Nested contours stay nested. Where nothing leads farther than the
// tolerance, the result is empty and a note goes to the debug output.
KR_EXPORT kr2dContour<double> CloseGaps(const kr2dContour<double>& contour, double tolerance,
                                        bool adjustArcs);

}  // namespace cadcam::kr2dContourGapCloser
