// Builds planar contours from other curves, and tidies contours of lines and arcs.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::kr2dContourUtils {

// Copies of the lines, arcs and points of which the geometry consists; polylines become lines.
KR_EXPORT kr2dContour<double> Flatten(const kr2dGeometry<double>& geometry);
// Deep copies of the elements.
KR_EXPORT std::vector<kr2dContour<double>::Element> ExtractGeometries(const kr2dContour<double>& contour);

// The segments as lines; none for a single point.
KR_EXPORT kr2dContour<double> ConvertPolyLineToContour(const kr2dPolyLine<double>& polyline);
// The sides, clockwise from the lower left corner. The empty box gives none, a box of a single point raises
// 2216.
KR_EXPORT kr2dContour<double> ConvertBoxToContour(const kr2dBoundingBox<double>& box);

// Makes the contour end exactly where it starts: ends up to 1e-6 apart meet in their middle, others are
// joined by a line. An empty contour raises 2229.
KR_EXPORT void CloseContour(kr2dContour<double>& contour);

// Draws arcs up to a half circle as lines where they leave their chord by less than 0.001 and by less than a
// thousandth of the radius.
KR_EXPORT void ReplaceFlatArcsWithLines(kr2dContour<double>& contour);

}  // namespace cadcam::kr2dContourUtils
