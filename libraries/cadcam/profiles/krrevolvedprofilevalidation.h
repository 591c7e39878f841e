// Questions about the half-profiles of bodies of revolution: contours in the plane of the axis, where x is
// the radius and y the height.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace cadcam::krRevolvedProfileValidation {

// Whether the profile has the form that krRevolvedProfileNormalization gives it.
KR_EXPORT bool IsNormalized(const kr2dContour<double>& profile, double tolerance);
// Gaps are closed first, and lines that only run out and back are left out. A profile on a straight line
// through the origin never intersects itself.
KR_EXPORT bool IsSelfIntersecting(const kr2dContour<double>& profile);

// Elements of nested contours and polylines count too.
bool HasArcs(const kr2dContour<double>& profile);
bool HasPoints(const kr2dContour<double>& profile);
// Points, and lines and arcs with a length, a radius or a sweep in degrees up to the tolerance.
bool HasDegeneratedSegments(const kr2dGeometry<double>& geometry, double tolerance);
// False also for a profile that crosses the axis.
bool HasLineOnAxis(const kr2dContour<double>& profile, double tolerance);
bool IsLineOnAxis(const kr2dGeometry<double>& geometry, double tolerance);

bool HasCompositeItems(const kr2dContour<double>& profile);
bool HasNegativeX(const kr2dContour<double>& profile, double tolerance);
// Whether all items meet exactly, and the ends are equal or farther apart than the tolerance.
bool IsWellFormed(const kr2dContour<double>& profile, double tolerance);
// Of the region between the profile and the axis; positive when the profile runs counter-clockwise round it.
double GetSignedAreaToAxis(const kr2dContour<double>& profile);

}  // namespace cadcam::krRevolvedProfileValidation
