// Offsets of half-profiles: the outer lines of bodies of revolution, with the radius as x, from the bottom
// up.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"

namespace cadcam::krToolOffsetter {

using Profile = kr2dContour<double>;

// The outline of the body grown by a positive distance: from its lowest point on the axis to its highest one.
// Empty when nothing is left, or more than one piece.
Profile OffsetBody(const Profile& profile, double distance);

// The outline of a part made smaller by the distance, or larger by a negative one. Closed profiles are rings
// around the axis. Raises 3425 when nothing is left, and 3427 for more than one piece.
Profile ShrinkPart(const Profile& profile, double distance);

// The body goes on below its profile: only side and top move, and the result begins at the same height.
Profile OffsetSide(const Profile& profile, double distance);

// How far side and top can move inwards until the tolerance is all that is left of the smallest radius. The
// profile ends on the axis. Where nothing stands on the body, a thin neck at its top may vanish.
double GetMaxShrink(const Profile& profile, double tolerance, bool keepsTop = true);

}  // namespace cadcam::krToolOffsetter
