// Curves and surfaces that keep a distance from others, as NURBS. Only sources of this room include it.
//
// The modeller's own approximation ends up to some tenths of a millimetre beside them where the curvature of
// the basis jumps, as it may at each knot of a spline.
#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>

#include "nurbs/kit/kitsurface.h"

namespace kit::exchange {

// Of a point, a vector or a direction of the modeller.
template <class Triple>
Point Get(const Triple& p) {
  return {p.X(), p.Y(), p.Z()};
}

// Keep the parameters, and are nowhere farther from the source than a ten thousandth of its unit. Raise
// Standard_Failure where the source has no points.
Curve FollowOffset(const Handle(Geom_Curve) & source, const Interval& range);
Surface FollowOffset(const Handle(Geom_Surface) & source, const Interval& u, const Interval& v);

}  // namespace kit::exchange
