// Turns closed polylines that cross into closed polylines that don't.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::kr2dSelfintersectionResolver {

// The same segments in loops that touch but never cross, neither themselves nor each other; a stretch that is
// run along twice becomes a loop there and back. Points closer than 1e-8 become one, spikes thinner than that
// go, and so do polylines without an area. Where loops touch in corners, these are pulled apart by the shift,
// or by a half, a quarter and so on where there is less room; 0 leaves them as they are. Raises for open
// polylines, for points that aren't finite and where there is no room at all.
KR_EXPORT std::vector<kr2dPolyLine<double>> Resolve(const std::vector<kr2dPolyLine<double>>& polylines,
                                                    double shift);

}  // namespace cadcam::kr2dSelfintersectionResolver
