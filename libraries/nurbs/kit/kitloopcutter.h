// Cuts loops of the parameter plane back to a rectangle.
#pragma once

#include "mathdef/krboundingbox.h"
#include "nurbs/kit/kitcurve.h"

namespace kit {

// The loop around what a closed curve and the box have in common, counter-clockwise; z doesn't count. An open
// curve is closed by a straight piece first. Stretches outside the box give way to its border; where the
// border is run along there and back, it only leads from one part to the next. Stretches that leave the box
// by at most the tolerance stay. OutsideOfDomain when nothing is in common, InvalidInput for a box without an
// area.
KR_EXPORT Result<Curve> CutLoopToBox(const Curve& loop, const cadcam::kr2dBoundingBox<double>& box,
                                     double tolerance);

}  // namespace kit
