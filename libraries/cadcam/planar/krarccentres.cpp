#include "cadcam/planar/krarccentres.h"

#include <algorithm>
#include <cmath>

#include "cadcam/intersect/krparameterintervals.h"
#include "mathdef/krquadraticequation.h"

namespace cadcam::krContourArcFitterInternal {
namespace {

using Point = krTPoint2d<double>;
using Set = std::vector<double>;

// h + k t
struct Linear {
  double h, k;
};

// a t^2 + b t + c
struct Quadratic {
  double a, b, c;
  friend Quadratic operator-(const Quadratic& p, const Quadratic& q) {
    return {p.a - q.a, p.b - q.b, p.c - q.c};
  }
};

Quadratic Square(const Linear& f) {
  return {f.k * f.k, 2 * f.k * f.h, f.h * f.h};
}

// From a point to the center at t.
Quadratic GetSquaredDistance(const krCentreLine& centres, const Point& p) {
  const Point toMiddle = centres.middle - p;
  return {centres.normal.SquaredLength(), 2 * centres.normal.Dot(toMiddle), toMiddle.SquaredLength()};
}

// With the distances P and Q of two points from the center at t: P is at least Q + width where this is at
// least Q.
Linear GetExcess(const krCentreLine& centres, const Point& p, const Point& q, double width) {
  const double atMiddle = SquaredDistance(centres.middle, p) - SquaredDistance(centres.middle, q);
  return {(atMiddle - width * width) / (2 * width), centres.normal.Dot(q - p) / width};
}

Set WhereNotNegative(const Linear& f) {
  return SolveLinearInequality(f.k, f.h);
}
Set WhereNotNegative(const Quadratic& f) {
  return SolveSquareInequality(f.a, f.b, f.c);
}

Set Intersect(Set a, const Set& b) {
  IntersectIntervals(a, b);
  return a;
}
Set Unite(Set a, const Set& b) {
  for (size_t i = 0; i < b.size(); i += 2) AddInterval(a, b[i], b[i + 1]);
  return a;
}

// The centers whose foot on the line through a and b lies outside the segment.
Set GetCentresBesideSegment(const krCentreLine& centres, const Point& a, const Point& b) {
  const double slope = centres.normal.Dot(b - a);
  if (std::abs(slope) <= 1e-12) {
    const double sideOfA = centres.normal.Cross(a - centres.middle);
    const double sideOfB = centres.normal.Cross(b - centres.middle);
    return sideOfA * sideOfB > 0 ? Set{-kIntervalLimit, kIntervalLimit} : Set();
  }
  const double ta = (a - centres.middle).Dot(b - a) / slope, tb = (b - centres.middle).Dot(b - a) / slope;
  return Unite({-kIntervalLimit, std::min(ta, tb)}, {std::max(ta, tb), kIntervalLimit});
}

}  // namespace

krCentreLine::krCentreLine(const Point& first, const Point& second)
    : start(first), middle((first + second) / 2) {
  const Point direction = (second - first).Normalized();
  normal = {-direction.y, direction.x};
}

Set GetRadiusCentreInterval(const krCentreLine& centres, double maxRadius) {
  const Quadratic square = GetSquaredDistance(centres, centres.start);
  mathdef::krQuadraticEquation equation{square.a, square.b, square.c - maxRadius * maxRadius};
  equation.relativeError = 1e-12;
  double low = 0, high = 0;
  mathdef::krSolveQuadraticEquation(equation, low, high);
  if (low > high) std::swap(low, high);
  return low < high ? Set{low, high} : Set();
}

Set GetPointCentreInterval(const krCentreLine& centres, const Point& p, double tolerance) {
  const Linear excess = GetExcess(centres, p, centres.start, tolerance);
  return WhereNotNegative(GetSquaredDistance(centres, centres.start) - Square(excess));
}

Set GetSegmentCentreInterval(const krCentreLine& centres, const Point& a, const Point& b, double tolerance) {
  if (a == b) return {-kIntervalLimit, kIntervalLimit};
  // The signed distance of the center from the line through a and b.
  const Point direction = b - a;
  const double length = direction.Length();
  const double atMiddle = direction.Cross(centres.middle - a) / length;
  const double slope = direction.Cross(centres.normal) / length;
  const Quadratic squaredRadius = GetSquaredDistance(centres, centres.start);
  Set result = GetCentresBesideSegment(centres, a, b);
  // The radius is at most the distance plus the tolerance, on the left and on the right of the line.
  for (const double side : {1.0, -1.0}) {
    const Linear reach{side * atMiddle + tolerance, side * slope};
    result = Unite(std::move(result),
                   Intersect(WhereNotNegative(reach), WhereNotNegative(Square(reach) - squaredRadius)));
  }
  return result;
}

Set GetOuterCircleCentreInterval(const krCentreLine& centres, const kr2dArc<double>& arc, double tolerance) {
  const Linear excess = GetExcess(centres, centres.start, arc.GetCenter(), arc.GetRadius() + tolerance);
  const Set low = WhereNotNegative(Linear{-excess.h, -excess.k});
  return Unite(low,
               Intersect(WhereNotNegative(excess),
                         WhereNotNegative(GetSquaredDistance(centres, arc.GetCenter()) - Square(excess))));
}

Set GetInnerCircleCentreInterval(const krCentreLine& centres, const kr2dArc<double>& arc, double tolerance) {
  const double width = arc.GetRadius() - tolerance;
  if (width <= 1e-12) return {};
  const Linear excess = GetExcess(centres, centres.start, arc.GetCenter(), width);
  return Intersect(WhereNotNegative(excess),
                   WhereNotNegative(Square(excess) - GetSquaredDistance(centres, arc.GetCenter())));
}

}  // namespace cadcam::krContourArcFitterInternal
