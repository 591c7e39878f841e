// NURBS surfaces as plain data, and the functions that evaluate and cut them.
//
// A surface is always clamped: its domain runs from the first to the last knot. Parameters outside it count
// as its border. The functions take surfaces that MakeSurface made.
#pragma once

#include <array>

#include "nurbs/kit/kitcurve.h"

namespace kit {

struct Surface {
  int degreeU = 0, degreeV = 0;
  size_t rows = 0, columns = 0;  // rows run along u
  std::vector<cadcam::krControlPoint> net;
  std::vector<double> knotsU, knotsV;

  const cadcam::krControlPoint& GetPoint(size_t row, size_t column) const {
    return net[row * columns + column];
  }
  BsplineBasis GetBasisU() const { return {knotsU, degreeU}; }
  BsplineBasis GetBasisV() const { return {knotsV, degreeV}; }
  Interval GetDomainU() const { return {knotsU.front(), knotsU.back()}; }
  Interval GetDomainV() const { return {knotsV.front(), knotsV.back()}; }
  friend bool operator==(const Surface&, const Surface&) = default;
};

// [i][j] is derived i times by u and j times by v.
using SurfaceDerivatives = Point[kMaxOrder + 1][kMaxOrder + 1];

// Clamps the surface. InvalidInput as for CheckCurve.
KR_EXPORT Result<Surface> MakeSurface(Surface surface);

KR_EXPORT Point Evaluate(const Surface& surface, double u, double v);
// The points at all pairs of parameters, those with the first u first. Much faster than one by one.
KR_EXPORT std::vector<Point> EvaluateGrid(const Surface& surface, std::span<const double> u,
                                          std::span<const double> v);
// All derivatives with i + j up to the order, which is at most 3.
KR_EXPORT void EvaluateDerivatives(const Surface& surface, double u, double v, int order, Side sideU,
                                   Side sideV, SurfaceDerivatives& derivatives);

// The unit vector along Su x Sv. Where that vanishes, as at a pole, the one right beside it, towards the
// middle of the surface. NotConverging when there is none either.
KR_EXPORT Result<Point> GetNormal(const Surface& surface, double u, double v);

// Whether the borders at the two ends of u meet within the model tolerance, control point by control point.
KR_EXPORT bool IsClosedU(const Surface& surface);
KR_EXPORT bool IsClosedV(const Surface& surface);

// Whether the surface shrinks to a point at the low or high end of u, or at the low or high end of v.
KR_EXPORT std::array<bool, 4> FindPoles(const Surface& surface, double tolerance = kModelTolerance);

// The piece over a rectangle inside the domain.
KR_EXPORT Surface CutPiece(const Surface& surface, const Interval& u, const Interval& v);
// Goes on past the seam of a surface that is closed in u, until it covers the range; that must reach beyond
// the domain only there. OutsideOfDomain where a border isn't the same curve as the one that it meets, and
// for more than 100 rounds.
KR_EXPORT Result<Surface> ExtendAlongU(const Surface& surface, const Interval& range);
// Rows become columns.
KR_EXPORT Surface Transpose(const Surface& surface);

// The curve along u whose control points are a column of the net.
KR_EXPORT Curve GetColumn(const Surface& surface, size_t column);
// The curve along v at a constant u.
KR_EXPORT Curve GetCurveAtU(const Surface& surface, double u);

}  // namespace kit
