// Surfaces made from curves. All statuses are InvalidInput for curves that make none.
#pragma once

#include <array>

#include "nurbs/kit/kitsurface.h"

namespace kit {

// Turns a curve round the axis from one angle to another, in degrees: u runs round the axis, from 0 to 1, and
// v along the curve. The axis is a unit vector.
KR_EXPORT Result<Surface> MakeRevolvedSurface(const Point& axisPoint, const Point& axis, const Curve& profile,
                                              double start, double end);

// Brings curves to the same degree, at least the given one, and the same knots, from 0 to 1.
KR_EXPORT void MakeCompatible(std::span<Curve> curves, int degree);
// Such curves become the surface's control points, one curve after the other along v.
KR_EXPORT Surface MakeSurfaceOfRows(std::span<const Curve> rows, int degreeV, std::vector<double> knotsV);

// Passes all curves in their order: u runs along them, v from one to the next. The degree in v is lowered
// where there are too few curves. Rational curves whose weights differ too much are followed within a
// millionth of their size.
KR_EXPORT Result<Surface> MakeSkinSurface(std::span<const Curve> curves, int degree);

// Fills four curves whose ends meet, in any direction; the first two lie opposite each other. u runs along
// them and v along the other two, both from 0 to 1. The bilinear form moves each pair straight into each
// other.
using FourCurves = std::array<Curve, 4>;
KR_EXPORT Result<Surface> MakeCoonsPatch(const FourCurves& curves);
// The bicubic form leaves each border in the direction that its neighbours have at the corners. The twists
// are the mixed derivatives at (0, 0), (0, 1), (1, 0) and (1, 1). Rational curves are followed within a
// millionth of their size.
KR_EXPORT Result<Surface> MakeBicubicCoonsPatch(const FourCurves& curves, const std::array<Point, 4>& twists);

}  // namespace kit
