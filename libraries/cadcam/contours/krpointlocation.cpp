/*
 * Finds where a point lies relative to closed outlines by sending a ray towards +x and counting
 * what it crosses and what the point touches. The free functions test the pieces one after
 * another, while the locator stores them once in a box tree and visits only those near the ray.
 * Both use the same ray test, which needs pieces that rise or fall steadily, so arcs are split
 * beforehand or must already end at their extremes. The polygon test builds on the location of one
 * point and a check for parts outside.
 */
#include "cadcam/contours/krpointlocation.h"

#include "cadcam/contours/krgeometryutils.h"
#include "cadcam/contours/krminsquareddistance.h"
#include "cadcam/contours/krpolylineintersection.h"
#include "cadcam/contours/krsplitcontour.h"
#include "cadcam/geometry/kr2dgeometryvisitorparam.h"
#include "cadcam/geometry/krvisitwith.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;

[[noreturn]] void Throw(const wchar_t* function, const wchar_t* text) {
  throw misc::krException(0, misc::krstring(L"`anonymous-namespace'::") + function + L": " + text);
}

void RequireClosed(const PolyLine& polyline) {
  if (!polyline.IsClosed()) Throw(L"GetPointLocationCalculate", L"Open polylines not supported");
}

// The ray that leaves a point towards +x.
struct Ray {
  Point from;
  double tolerance;
  krRayIntersection result;

  void Meet(const Point& start, const Point& end) {
    const auto getSquaredDistance = [&] {
      double t;
      Point nearest;
      return krMinSquaredDistance::PointToSegment2d(from, start, end, t, nearest);
    };
    // The division is sound because this runs only when the ray's height is above the lower end
    // and not above the upper one, so the ends differ in y.
    const auto getX = [&] { return (from.y - start.y) * (end.x - start.x) / (end.y - start.y) + start.x; };
    Meet(start, end, getSquaredDistance, getX);
  }

  // The arc does not turn back along an axis.
  void Meet(const Arc& arc) {
    const Point start = arc.GetStartPoint(), end = arc.GetEndPoint(), center = arc.GetCenter();
    const auto getX = [&] {
      const double height = from.y - center.y, radius = arc.GetRadius();
      // Rounding can make the height slightly larger than the radius at the top or bottom of the
      // circle, hence the lower bound of zero.
      const double width = std::sqrt(std::max(0.0, radius * radius - height * height));
      // A steady arc stays in the left or right half of its circle, and its ends tell which. For
      // the arc from (5, 0) to (0, 5) around the origin a ray at height 3 meets x = 4.
      return start.x + end.x > 2 * center.x ? center.x + width : center.x - width;
    };
    Meet(
        start, end, [&] { return krMinSquaredDistance::CalculateToArc(from, arc); }, getX);
  }

 private:
  // The curve rises or falls steadily from one end to the other; getX gives its x at the height of the ray.
  template <class GetSquaredDistance, class GetX>
  void Meet(const Point& start, const Point& end, const GetSquaredDistance& getSquaredDistance,
            const GetX& getX) {
    const double lowY = std::min(start.y, end.y), highY = std::max(start.y, end.y);
    if (from.y < lowY - tolerance || from.y > highY + tolerance) return;
    const double lowX = std::min(start.x, end.x), highX = std::max(start.x, end.x);
    // The curve lies wholly to the left, where the ray does not go.
    if (from.x > highX + tolerance) return;
    if (from.x >= lowX - tolerance) {
      // The distance from a horizontal line may be off by rounding.
      const bool isOnHorizontal = lowY == highY && from.y == lowY && lowX <= from.x && from.x <= highX;
      // A touch ends the test, so one piece is counted either as touched or as crossed, not as
      // both.
      if (isOnHorizontal || getSquaredDistance() <= tolerance * tolerance) {
        ++result.touches;
        return;
      }
    }
    // Of two curves that meet at the height of the ray only those count that come from below.
    if (from.y <= lowY || from.y > highY) return;
    // Left of the whole piece the crossing is certain, and its x need not be computed.
    if (from.x < lowX || getX() > from.x) ++result.crossings;
  }
};

// Calls meet(start, end) for a line or point and meet(arc) for each piece of an arc. Arcs that are not to be
// split must not turn back along an axis.
template <class Meet>
void ForEachPiece(const kr2dGeometry<double>& curve, bool splitArcs, const Meet& meet) {
  VisitWith(curve, krOverloaded{
                       [&](const Arc& arc) {
                         if (!splitArcs) return meet(arc);
                         for (const Arc& piece : SplitArc(arc, 0)) meet(piece);
                       },
                       [&](const Line& line) { meet(line.GetStartPoint(), line.GetEndPoint()); },
                       [&](const kr2dPoint<double>& point) { meet(point, point); },
                       [](const kr2dGeometry<double>& other) { ThrowNotImplemented(other); },
                   });
}

}  // namespace

PointLocation GetPointLocation(const Point& p, const PolyLine& polyline, double tolerance) {
  RequireClosed(polyline);
  const std::vector<Point>& points = polyline.GetPoints();
  Ray ray{p, tolerance, {}};
  if (points.size() == 1) ray.Meet(points[0], points[0]);
  // The loop stops at the first touch, at which moment the crossings are still incomplete.
  for (size_t i = 1; i < points.size() && ray.result.touches == 0; ++i) ray.Meet(points[i - 1], points[i]);
  return ray.result.GetLocation();
}

PointLocation GetPointLocation(const Point& p, const Contour& contour, double tolerance) {
  Ray ray{p, tolerance, {}};
  for (const Contour::Element& element : contour.GetElements()) {
    ForEachPiece(*element, true, [&](const auto&... piece) { ray.Meet(piece...); });
  }
  return ray.result.GetLocation();
}

krPointLocator::krPointLocator(const Contour& contour) : krPointLocator(contour.GetElements(), true) {}

krPointLocator::krPointLocator(const std::vector<Contour::Element>& curves) : krPointLocator(curves, false) {
  // The arcs are stored unsplit, so the ray test and the boxes rely on this condition. It is
  // checked once the delegated constructor has finished.
  if (krGeometryUtils::AreExtremumPointsInEndpoints(curves)) return;
  Throw(L"CountRightRayIntersectionCalculate",
        L"Bad input geomteries. Extremum points of every geometry must be in the endpoints.");
}

krPointLocator::krPointLocator(const std::vector<Contour::Element>& curves, bool splitArcs) {
  for (const Contour::Element& curve : curves) {
    ForEachPiece(*curve, splitArcs,
                 krOverloaded{
                     [&](const Point& start, const Point& end) {
                       curves_.push_back({start, end, kLine});
                     },
                     [&](const Arc& arc) {
                       // The arc's index is the size of the list before the arc is appended, so
                       // this line has to come first.
                       curves_.push_back({arc.GetStartPoint(), arc.GetEndPoint(), arcs_.size()});
                       arcs_.push_back(arc);
                     },
                 });
  }
  BuildTree();
}

krPointLocator::krPointLocator(const PolyLine& polyline) {
  RequireClosed(polyline);
  const std::vector<Point>& points = polyline.GetPoints();
  curves_.reserve(points.size());
  if (points.size() == 1) curves_.push_back({points[0], points[0], kLine});
  for (size_t i = 1; i < points.size(); ++i) curves_.push_back({points[i - 1], points[i], kLine});
  BuildTree();
}

void krPointLocator::BuildTree() {
  std::vector<kr2dBoundingBox<double>> boxes(curves_.size());
  // The two ends span the whole box only because no piece turns back along an axis. Box and curve
  // share an index, which the traversal uses to find the curve.
  for (size_t i = 0; i < curves_.size(); ++i) boxes[i].SetFromCorners(curves_[i].start, curves_[i].end);
  tree_ = krBoundingBoxesTree(boxes);
}

krRayIntersection krPointLocator::CountRightRayIntersection(const Point& p, double tolerance) const {
  Ray ray{p, tolerance, {}};
  // The box has no limit to the right, as the ray has none. To the left it reaches further than
  // the single tolerance that the ray test allows, so touching curves are not lost.
  const kr2dBoundingBox<double> box({p.x - 2 * tolerance, p.y - tolerance},
                                    {kEmptyBoxLimit<double>, p.y + tolerance});
  tree_.Traverse(box, [&](size_t i) {
    const Curve& curve = curves_[i];
    if (curve.arc == kLine) {
      ray.Meet(curve.start, curve.end);
    } else {
      ray.Meet(arcs_[curve.arc]);
    }
  });
  return ray.result;
}

bool IsPolygonInsidePolygon(const PolyLine& outer, const PolyLine& inner) {
  const std::vector<Point>&o = outer.GetPoints(), &in = inner.GetPoints();
  // An empty outer polygon contains nothing, and this is decided before an empty inner one can
  // raise.
  if (o.empty()) return false;
  if (in.empty()) {
    Throw(L"IsPolygonInsidePolygonCalculate",
          L"IsPolygonInsidePolygon: empty inner polygon isn't supported.");
  }
  if (!outer.IsClosed()) {
    Throw(L"IsPolygonInsidePolygonCalculate", L"IsPolygonInsidePolygon: provided outer polygon is open.");
  }
  if (o.size() == 1) return in.size() == 1 && in[0] == o[0];
  // One point outside settles the matter cheaply. A first point on the border passes and leaves
  // the decision to the full check.
  if (GetPointLocation(in[0], outer, krIntersection::kPieceTolerance) == PointLocation::Outside) return false;
  return !krIntersection::IsSomeOfPolyLineOutside(inner, outer);
}

}  // namespace cadcam
