// Turns the half-profile of a solid of revolution into pieces.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "collision/primitives/krprimitivevector.h"

namespace cc::krContour2PrimitiveConversion {

// The profile has the radius as x and the height as y, and runs up on the outside of the solid and down on
// the inside of its bores. It stands at the height z above the tool tip. What lies beyond the axis doesn't
// count.
//
// Lines become cones and cylinders, and arcs that bulge outwards balls, tori and pieces of them, with a bore
// where the profile comes down inside of them. Of other arcs the chords count, which differ by no more than
// the tolerance of the list. Where a bore has a rounded lip its tangents count. An arc of more than half a
// circle raises.
KR_EXPORT void ConvertContour(const cadcam::kr2dContour<double>& profile, double z,
                              krPrimitiveVector& result);

// The same for a polyline. If it never comes down, arcs are fitted to it within the tolerance first.
KR_EXPORT void ConvertPolyline(const cadcam::kr2dPolyLine<double>& profile, double z,
                               krPrimitiveVector& result);

}  // namespace cc::krContour2PrimitiveConversion
