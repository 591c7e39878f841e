// Chains loose lines and arcs to contours.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam {
namespace kr2dGeometryUtils {

// Contours of the elements, which may come in any order and direction. Ends are joined that lie within the
// tolerance of each other, 0 if it's negative, the nearest first, and meet exactly in the result. Runs of
// elements that already close exactly come first and stay as they are; of the others, those no longer than
// the tolerance are dropped. Only lines and arcs can be joined; others raise "Not implemented", and so do
// ends that aren't finite.
KR_EXPORT std::vector<kr2dContour<double>> BuildContours(const kr2dContour<double>& loose, double tolerance);

}  // namespace kr2dGeometryUtils

namespace kr2dContourConnector {

// The polyline that all elements form. Contours whose box is no larger than the connection tolerance don't
// count; 2179 when there is none or more than one.
KR_EXPORT kr2dPolyLine<double> ConnectIntoOneContour(const kr2dContour<double>& loose,
                                                     double polygonizationTolerance,
                                                     double connectionTolerance);

}  // namespace kr2dContourConnector
}  // namespace cadcam
