// Lengthens a profile.
#pragma once

#include "cadcam/geometry/kr2dpolyline.h"
#include "platform/os/krexport.h"

namespace meshtools {

// Moves both ends of a profile, given as (radius, height), straight outwards; no farther than to radius 0.
// Ends without a direction raise 2189, fewer than two points a krException.
KR_EXPORT void ExtendPolylineEnds(double length, cadcam::kr2dPolyLine<double>& profile);

}  // namespace meshtools
