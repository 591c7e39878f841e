// Cuts polylines by a line of the plane, or a plane in space.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/geometry/kr3dpolyline.h"

namespace cadcam {

// Appends the pieces of a polyline on which normal * p >= offset; the normal need not have unit length.
// Pieces that meet where a closed polyline begins are one. A corner that only touches the border is a piece
// of one point.
KR_EXPORT void ClipPolyLineByHalfPlane(const kr2dPolyLine<double>& polyline, const krTPoint2d<double>& normal,
                                       double offset, std::vector<kr2dPolyLine<double>>& pieces);
KR_EXPORT void ClipPolyLineByHalfPlane(const kr3dPolyLine<double>& polyline, const krTPoint3d<double>& normal,
                                       double offset, std::vector<kr3dPolyLine<double>>& pieces);

}  // namespace cadcam
