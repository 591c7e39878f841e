// Curves with fewer knots.
#pragma once

#include <cstddef>

#include "nurbs/kit/kitcurve.h"

namespace kit {

// Takes out knots, at most as many as the limit, as long as no point of the curve moves farther than the
// tolerance. Without such knots the curve stays as it is, even unclamped.
KR_EXPORT Curve RemoveKnots(const Curve& curve, double tolerance, size_t limit = SIZE_MAX);

}  // namespace kit
