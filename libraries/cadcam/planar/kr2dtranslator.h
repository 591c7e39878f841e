// Moved copies of planar curves. Points and contours with points raise "Not implemented".
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::kr2dTranslator {

KR_EXPORT misc::krAutoPointer<kr2dGeometry<double>> Translate(const kr2dGeometry<double>& geometry,
                                                              const krTPoint2d<double>& vector);
KR_EXPORT kr2dPolyLine<double> TranslatePolyLine(const kr2dPolyLine<double>& polyline,
                                                 const krTPoint2d<double>& vector);
KR_EXPORT kr2dContour<double> TranslateContour(const kr2dContour<double>& contour,
                                               const krTPoint2d<double>& vector);

}  // namespace cadcam::kr2dTranslator
