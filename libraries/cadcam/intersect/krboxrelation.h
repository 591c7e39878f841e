// How planar boxes lie to each other.
#pragma once

#include "mathdef/krboundingbox.h"

namespace cadcam::krIntersection {

// What two boxes have in common: nothing, a corner, a piece of a side, or an area. A box without width or
// height shares no more than a piece of a side, the empty box nothing.
enum class BoxRelation { Disjoint, Corner, Side, Area };

KR_EXPORT BoxRelation GetBoxRelation(const kr2dBoundingBox<double>& a, const kr2dBoundingBox<double>& b);

}  // namespace cadcam::krIntersection
