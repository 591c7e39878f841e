// Replaces runs of short lines and arcs by single lines and arcs.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam {
namespace krContourArcFitter {

// A contour of its own with fewer elements, none farther from the given one than the tolerance, nor than
// 1e-6. New arcs have radii up to the limit. The elements must be lines and arcs; others raise "Not
// implemented", and so does a line of no length where a run starts (2189). A single element is returned as it
// is, of whatever class.
KR_EXPORT kr2dContour<double> FitArcs(const kr2dContour<double>& contour, double maxRadius, double tolerance);
// The same for the segments of a polyline. They stay as they are when the tolerance is 0 or the polyline has
// four points or fewer.
KR_EXPORT misc::krAutoPointer<kr2dContour<double>> ConvertToContour(const kr2dPolyLine<double>& polyline,
                                                                    double maxRadius, double tolerance);

}  // namespace krContourArcFitter

struct krArcFitSettings {
  double maxRadius;
};
// Leaves what krContourArcFitter::ConvertToContour gives in the result, and returns it.
KR_EXPORT misc::krAutoPointer<kr2dContour<double>> kr2dPolyLineToContour(
    const krArcFitSettings& settings, misc::krAutoPointer<kr2dContour<double>>& result,
    const kr2dPolyLine<double>& polyline, double tolerance);

}  // namespace cadcam
