// How planar boxes lie to each other, and a box as a polyline.
#pragma once

#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam {

namespace krIntersection {

// What two boxes have in common: nothing, a corner, a piece of a side, or an area. A box without width or
// height shares no more than a piece of a side, the empty box nothing.
enum class BoxRelation { Disjoint, Corner, Side, Area };

KR_EXPORT BoxRelation GetBoxRelation(const kr2dBoundingBox<double>& a, const kr2dBoundingBox<double>& b);

}  // namespace krIntersection

namespace kr2dPolyLineUtils {

// The sides of the box, clockwise from its lower left corner. The empty box gives an empty polyline, a box of
// a single point raises 2216.
KR_EXPORT kr2dPolyLine<double> CreateFromBoundingBox(const kr2dBoundingBox<double>& box);

}  // namespace kr2dPolyLineUtils
}  // namespace cadcam
