/*
 * Places points relative to closed shapes by sending a ray towards +x and counting the boundary
 * curves that it crosses. Shapes are first broken into curves that lie in the box of their ends,
 * and Ray::Meet judges one such curve at a time as a touch, a crossing or neither. The free
 * functions walk the shape directly, while krPointLocator keeps the curves beside a tree of their
 * boxes and lets only nearby ones meet the ray. The polygon test combines the place of one point
 * with a search for parts that lie outside.
 */
#include "cadcam/intersect/krpointlocation.h"

#include "cadcam/geometry/kr2dgeometryvisitorparam.h"
#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/intersect/krpolylineintersection.h"
#include "cadcam/intersect/krsplitcontour.h"
#include "cadcam/measure/krgeometryutils.h"
#include "cadcam/measure/krminsquareddistance.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;

[[noreturn]] void ThrowNoLocation(const wchar_t* function, const wchar_t* text) {
  throw misc::krException(0, misc::krstring(L"`anonymous-namespace'::") + function + L": " + text);
}

void RequireClosed(const PolyLine& polyline) {
  if (!polyline.IsClosed()) ThrowNoLocation(L"GetPointLocationCalculate", L"Open polylines not supported");
}

// The ray that leaves a point towards +x.
struct Ray {
  Point from;
  double tolerance;
  krRayIntersection result;

  // Tests for a touch come before those for a crossing, so that a curve counts as one of them at
  // most. The box of the ends stands for the whole curve, which is why arcs that turn back along
  // an axis must be split beforehand.
  void Meet(const krMonotoneCurve& curve) {
    const double lowY = std::min(curve.start.y, curve.end.y), highY = std::max(curve.start.y, curve.end.y);
    // The band is wider than the curve by the tolerance, since a point slightly above or below its
    // ends may still touch it.
    if (from.y < lowY - tolerance || from.y > highY + tolerance) return;
    const double lowX = std::min(curve.start.x, curve.end.x), highX = std::max(curve.start.x, curve.end.x);
    if (from.x > highX + tolerance) return;
    if (from.x >= lowX - tolerance) {
      // The distance from a horizontal line may be off by rounding.
      const bool isOnHorizontal = lowY == highY && from.y == lowY && lowX <= from.x && from.x <= highX;
      if (isOnHorizontal || curve.GetSquaredDistance(from) <= tolerance * tolerance) {
        ++result.touches;
        return;
      }
    }
    // Of two curves that meet at the height of the ray only those count that come from below.
    if (from.y <= lowY || from.y > highY) return;
    // Left of the box the ray must cross, and the curve needn't be evaluated. Otherwise the line
    // from (0, 0) to (4, 4) is at x = 2 for y = 2: a point at x = 1 crosses it, one at x = 3
    // doesn't. Horizontal curves never get here, so GetX has ends of different heights.
    if (from.x < lowX || curve.GetX(from.y) > from.x) ++result.crossings;
  }
};

// Arcs that are not to be split must not turn back along an axis.
template <class Visit>
void ForEachPiece(const kr2dGeometry<double>& curve, bool splitArcs, const Visit& visit) {
  VisitWith(curve, krOverloaded{
                       [&](const Arc& arc) {
                         if (!splitArcs) return visit(krMonotoneCurve(arc));
                         for (const Arc& piece : SplitArc(arc, 0)) visit(krMonotoneCurve(piece));
                       },
                       [&](const kr2dGeometry<double>& other) { visit(krMonotoneCurve(ToLineOrArc(other))); },
                   });
}

std::vector<krMonotoneCurve> GetPieces(const std::vector<Contour::Element>& curves, bool splitArcs) {
  std::vector<krMonotoneCurve> pieces;
  pieces.reserve(curves.size());
  for (const Contour::Element& curve : curves) {
    ForEachPiece(*curve, splitArcs, [&](const krMonotoneCurve& piece) { pieces.push_back(piece); });
  }
  return pieces;
}

// Segment i runs from point i to point i + 1. The tree of a locator hands out the same numbers,
// and users of that tree look up the points by them.
std::vector<krMonotoneCurve> GetSegments(const PolyLine& polyline) {
  RequireClosed(polyline);
  const std::vector<Point>& points = polyline.GetPoints();
  std::vector<krMonotoneCurve> segments;
  segments.reserve(points.size());
  // A single point becomes a segment of no length, which can be touched but never crossed.
  if (points.size() == 1) segments.emplace_back(points[0], points[0]);
  for (size_t i = 1; i < points.size(); ++i) segments.emplace_back(points[i - 1], points[i]);
  return segments;
}

std::vector<kr2dBoundingBox<double>> GetBoxes(const std::vector<krMonotoneCurve>& curves) {
  std::vector<kr2dBoundingBox<double>> boxes;
  boxes.reserve(curves.size());
  for (const krMonotoneCurve& curve : curves) boxes.push_back(curve.GetBoundingBox());
  return boxes;
}

}  // namespace

PointLocation GetPointLocation(const Point& p, const PolyLine& polyline, double tolerance) {
  RequireClosed(polyline);
  const std::vector<Point>& points = polyline.GetPoints();
  Ray ray{p, tolerance, {}};
  if (points.size() == 1) ray.Meet({points[0], points[0]});
  // One touch settles the answer, whatever the number of crossings, so the loop may end there.
  for (size_t i = 1; i < points.size() && ray.result.touches == 0; ++i) ray.Meet({points[i - 1], points[i]});
  return ray.result.GetLocation();
}

PointLocation GetPointLocation(const Point& p, const Contour& contour, double tolerance) {
  Ray ray{p, tolerance, {}};
  for (const Contour::Element& element : contour.GetElements()) {
    ForEachPiece(*element, true, [&](const krMonotoneCurve& piece) { ray.Meet(piece); });
  }
  return ray.result.GetLocation();
}

// The tree is built from curves_, not from the parameter that has been moved from. This needs
// curves_ to be declared before tree_ in the class.
krPointLocator::krPointLocator(std::vector<krMonotoneCurve> curves)
    : curves_(std::move(curves)), tree_(GetBoxes(curves_)) {}

krPointLocator::krPointLocator(const Contour& contour)
    : krPointLocator(GetPieces(contour.GetElements(), true)) {}

krPointLocator::krPointLocator(const std::vector<Contour::Element>& curves)
    : krPointLocator(GetPieces(curves, false)) {
  // Arcs were taken whole, one curve for each element, so Ray::Meet is right only if their
  // extremes are at their ends.
  if (krGeometryUtils::AreExtremumPointsInEndpoints(curves)) return;
  ThrowNoLocation(L"CountRightRayIntersectionCalculate",
                  L"Bad input geomteries. Extremum points of every geometry must be in the endpoints.");
}

krPointLocator::krPointLocator(const PolyLine& polyline) : krPointLocator(GetSegments(polyline)) {}

krRayIntersection krPointLocator::CountRightRayIntersection(const Point& p, double tolerance) const {
  Ray ray{p, tolerance, {}};
  // The box reaches from just left of the point to the far right. For (3, 5) and a tolerance of
  // 0.1 it starts at x = 2.8 and spans y from 4.9 to 5.1, which leaves some slack on the left
  // beyond what Ray::Meet accepts.
  const kr2dBoundingBox<double> box({p.x - 2 * tolerance, p.y - tolerance},
                                    {kEmptyBoxLimit<double>, p.y + tolerance});
  tree_.Traverse(box, [&](size_t i) { ray.Meet(curves_[i]); });
  return ray.result;
}

PointLocation krPointLocator::GetPointLocation(const Point& p, double tolerance) const {
  // Rays can cross very many curves. Points on the boundary don't need them.
  Ray ray{p, tolerance, {}};
  tree_.Traverse(kr2dBoundingBox<double>(p, p).Inflate(2 * tolerance), [&](size_t i) {
    ray.Meet(curves_[i]);
    return ray.result.touches > 0;
  });
  // The small box may have missed curves further to the right, so crossings counted so far are
  // dropped and a new ray counts from zero.
  return ray.result.touches > 0 ? PointLocation::OnBoundary
                                : CountRightRayIntersection(p, tolerance).GetLocation();
}

bool IsPolygonInsidePolygon(const PolyLine& outer, const PolyLine& inner,
                            const krPointLocator* preparedOuter) {
  const std::vector<Point>&o = outer.GetPoints(), &in = inner.GetPoints();
  if (o.empty()) return false;
  if (in.empty()) {
    ThrowNoLocation(L"IsPolygonInsidePolygonCalculate",
                    L"IsPolygonInsidePolygon: empty inner polygon isn't supported.");
  }
  if (!outer.IsClosed()) {
    ThrowNoLocation(L"IsPolygonInsidePolygonCalculate",
                    L"IsPolygonInsidePolygon: provided outer polygon is open.");
  }
  if (o.size() == 1) return in.size() == 1 && in[0] == o[0];
  constexpr double kTolerance = krIntersection::kPieceTolerance;
  // A prepared locator must belong to the same outer polyline, as it replaces it here.
  const PointLocation start = preparedOuter ? preparedOuter->GetPointLocation(in[0], kTolerance)
                                            : GetPointLocation(in[0], outer, kTolerance);
  // The search for outside parts finds none in a polyline of one point, so there the start alone
  // decides. In a square from 0 to 10, a segment from (5, 5) to (12, 5) starts inside, but its
  // piece beyond x = 10 has its middle at (11, 5), and the answer is false.
  return start != PointLocation::Outside &&
         !krIntersection::IsSomeOfPolyLineIn(inner, outer, PointLocation::Outside, preparedOuter);
}

}  // namespace cadcam
