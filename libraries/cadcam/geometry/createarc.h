// Circles, arcs and helices from points. What can't be built raises misc::krException with code 0.
#pragma once

#include "cadcam/geometry/krtgeometry.h"

namespace geoDef {

using Vector2 = mathdef::krTVector2<double>;
using Vector3 = mathdef::krTVector3<double>;
using Circle3d = krTCircle<double, krTAbstractCoordSystem3d<double>>;
using Arc3d = krTArcCircle<double, krTAbstractCoordSystem3d<double>>;
using Helix3d = krTHelix<double, krTAbstractCoordSystem3d<double>>;

// The circle runs counter-clockwise about the normal, which is not zero.
KR_EXPORT Circle3d CreateCircle(const Vector3& center, double radius, const Vector3& normal);
// The arc from the first through the second to the third point. Points on a line raise, and so do those that
// leave it by less than a billionth of their distances.
KR_EXPORT Arc3d CreateArcThroughPoints(const Vector3& p1, const Vector3& p2, const Vector3& p3);
// The arc from start to end in the plane with that normal, of the circle that lies to the left of the way
// when |bulge| < 1. A positive bulge, the tangent of a quarter of the sweep, gives its counter-clockwise
// part, a negative one the other part, run clockwise.
KR_EXPORT Arc3d CreateArcFromBulge(const Vector3& start, const Vector3& end, const Vector3& normal,
                                   double bulge);
// Winds along the arc and rises along the third axis of its frame.
KR_EXPORT Helix3d CreateHelixFromArc(const Arc3d& arc, double risePerRadian);

// The sweep of the arc from the start through the inner point to the end, in (0, 2 pi]. All three are given
// from the center, and the sweep runs in whatever direction passes the inner point.
KR_EXPORT double SweepThroughPoint(const Vector3& start, const Vector3& inner, const Vector3& end);
KR_EXPORT double SweepThroughPoint(const Vector2& start, const Vector2& inner, const Vector2& end);
// The unit vector of the direction's part that is perpendicular to the base. Parallel vectors raise.
KR_EXPORT Vector3 OrthogonalOnBase(const Vector3& base, const Vector3& direction);

}  // namespace geoDef
