// Offsets the profile of a surface.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam {

// Moves an open polyline to the left of its direction, or to the right by a negative distance. The result
// runs the same way and ends beside the profile's ends. It's empty where nothing is left; a profile that
// comes too near to itself may fall into pieces. The tolerance is that of arcs round its corners.
KR_EXPORT std::vector<kr2dPolyLine<double>> OffsetOpenProfile(const kr2dPolyLine<double>& profile,
                                                              double distance, double tolerance);

}  // namespace cadcam
