/*
 * Cuts lines and arcs against circles and closed polygons, and trims contours by many such
 * regions. Cut collects the parameters where a curve meets the outline, tests the middle of each
 * span between them and returns the spans that aren't inside; the derived classes supply the tests
 * and the meeting points. TrimContour finds the cutters near each element through a tree of boxes,
 * intersects their answers and rebuilds the contour from what is left.
 */
#include "cadcam/planar/kr2dcutter.h"

#include <algorithm>

#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/intersect/krintersection.h"
#include "cadcam/intersect/krparameterintervals.h"
#include "cadcam/intersect/krpolylineintersection.h"
#include "cadcam/measure/getsubgeometry.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krgeometryutils.h"
#include "cadcam/spatial/krboundingboxestree.h"

namespace intersect {

using namespace cadcam;

std::vector<double> kr2dCutter::Cut(const kr2dGeometry<double>& geometry) const {
  const Arc* arc = krGeometryUtils::FindArc(geometry);
  const bool isOnBoundary =
      arc ? IsArcOnBoundary(*arc) : IsLineOnBoundary(Line(geometry.GetStartPoint(), geometry.GetEndPoint()));
  if (isOnBoundary) return {0, 1};
  // Both ends are in the list from the start, so a curve that meets nothing is still tested once,
  // as the span from 0 to 1.
  std::vector<double> cuts{0, 1};
  GetSplitParameters(geometry, cuts);
  std::sort(cuts.begin(), cuts.end());
  // Needs the sorted order. A value found twice, as where a curve passes through a corner of two
  // edges, would leave a span of no width.
  cuts.erase(std::unique(cuts.begin(), cuts.end()), cuts.end());
  std::vector<double> outside;
  for (size_t i = 1; i < cuts.size(); ++i) {
    // The outline isn't crossed between neighbouring cuts, so one point in the middle speaks for
    // the whole span.
    if (IsInside(krGeometryEvaluator::GetPointFromParameter(geometry, (cuts[i - 1] + cuts[i]) * 0.5))) {
      continue;
    }
    // Joins spans that follow on each other. With cuts 0, 0.3, 0.6, 1 and only the last span
    // inside, the result is {0, 0.6}; with only the middle one inside, it is {0, 0.3, 0.6, 1}.
    // Exact comparison is enough, as both values come from the same entry.
    const bool continues = !outside.empty() && outside.back() == cuts[i - 1];
    if (continues) {
      outside.back() = cuts[i];
    } else {
      outside.insert(outside.end(), {cuts[i - 1], cuts[i]});
    }
  }
  return outside;
}

kr2dCutter::Box kr2dCircleCutter::GetBoundingBox() const {
  return Box(circle_.GetCenter(), circle_.GetCenter()).Inflate(circle_.GetRadius());
}

kr2dContour<double> kr2dCircleCutter::BuildBoundary() const {
  kr2dContour<double> boundary;
  boundary.AddGeometry(misc::MakeAutoPointer<Arc>(circle_));
  return boundary;
}

bool kr2dCircleCutter::IsArcOnBoundary(const Arc& arc) const {
  // The sweep doesn't matter, as any part of the circle lies on it. The comparison is exact: an
  // arc that is off by rounding takes the way through the split parameters.
  return arc.GetCenter() == circle_.GetCenter() && arc.GetRadius() == circle_.GetRadius();
}

void kr2dCircleCutter::GetSplitParameters(const kr2dGeometry<double>& geometry,
                                          std::vector<double>& parameters) const {
  krIntersection::GetIntersectionParameters(geometry, circle_, parameters);
}

bool kr2dCircleCutter::IsInside(const Point& p) const {
  const double radius = circle_.GetRadius();
  // The inside ends a little before the circle, by 1e-11 for a radius of 9, so that points which
  // rounding puts just within it still count as outside and are kept.
  return Distance(p, circle_.GetCenter()) < radius - (radius + 1) * 1e-12;
}

namespace {

const kr2dPolyLine<double>& RequireClosedPolygon(const kr2dPolyLine<double>& polygon) {
  if (!polygon.IsClosed()) throw misc::krException(0, L"The polygon of a cutter must be closed.");
  return polygon;
}

}  // namespace

kr2dPolygonBasedCutter::kr2dPolygonBasedCutter(kr2dPolyLine<double> polygon)
    : polygon_(std::move(polygon)), locator_(RequireClosedPolygon(polygon_)) {}

bool kr2dPolygonBasedCutter::IsLineOnBoundary(const Line& line) const {
  const std::vector<Point>& points = polygon_.GetPoints();
  bool isEdge = false;
  // The search has to end at the first match, because a later edge would overwrite isEdge with its
  // own answer.
  locator_.GetTree().Traverse(line.GetBoundingBox(), [&](size_t i) {
    return isEdge = i + 1 < points.size() && AreLinesCoincident({points[i], points[i + 1]}, line);
  });
  return isEdge;
}

void kr2dPolygonBasedCutter::GetSplitParameters(const kr2dGeometry<double>& geometry,
                                                std::vector<double>& parameters) const {
  const std::vector<Point>& points = polygon_.GetPoints();
  // Far more than rounding may part a curve and an edge that meet.
  const double slack = 1e-9 * std::max(1.0, krScaleCalculator<double>::GetScale(geometry));
  // At a scale of 500 the box grows by 5e-7; at 1 or less it grows by 1e-9.
  locator_.GetTree().Traverse(geometry.GetBoundingBox().Inflate(slack), [&](size_t i) {
    // The last point starts no edge.
    if (i + 1 == points.size()) return;
    krIntersection::GetParametersAlongPolyLine(geometry, {points[i], points[i + 1]}, parameters);
  });
}

bool kr2dPolygonBasedCutter::IsInside(const Point& p) const {
  // Every answer but Inside keeps the span, also one for a point on the outline.
  return locator_.GetPointLocation(p, 1e-12) == PointLocation::Inside;
}

kr2dLine<double> OffsetLine(const krTPoint2d<double>& start, const krTPoint2d<double>& end,
                            double startOffset, double endOffset) {
  // The two points must differ, since the direction comes from their difference.
  const krTPoint2d<double> along = (end - start).Normalized(), left(-along.y, along.x);
  return {start + left * startOffset, end + left * endOffset};
}

namespace {

kr2dPolyLine<double> BuildTrapeze(const krTPoint2d<double>& start, const krTPoint2d<double>& end,
                                  double startOffset, double endOffset) {
  const kr2dLine<double> left = OffsetLine(start, end, startOffset, endOffset);
  const kr2dLine<double> right = OffsetLine(start, end, -startOffset, -endOffset);
  // The right side is walked backwards, so that the outline goes round instead of crossing itself.
  // From (0, 0) to (10, 0) with offsets 1 and 2 the corners are (0, 1), (10, 2), (10, -2), (0,
  // -1).
  kr2dPolyLine<double> polygon{left.GetStartPoint(), left.GetEndPoint(), right.GetEndPoint(),
                               right.GetStartPoint()};
  polygon.Close();
  return polygon;
}

}  // namespace

kr2dTrapezeCutter::kr2dTrapezeCutter(const Point& start, const Point& end, double startOffset,
                                     double endOffset)
    : kr2dPolygonBasedCutter(BuildTrapeze(start, end, startOffset, endOffset)) {}

namespace {

std::vector<double> GetKeptIntervals(const kr2dGeometry<double>& geometry,
                                     const std::vector<misc::krAutoPointer<kr2dCutter>>& cutters,
                                     const krBoundingBoxesTree& tree) {
  std::vector<double> kept{0, 1};
  tree.Traverse(geometry.GetBoundingBox(), [&](size_t i) {
    krContourArcFitterInternal::IntersectIntervals(kept, cutters[i]->Cut(geometry));
    // Cutters only take away, so once nothing is kept the rest needn't be asked.
    return kept.empty();
  });
  return kept;
}

}  // namespace

void TrimContour(kr2dContour<double>& contour, const std::vector<misc::krAutoPointer<kr2dCutter>>& cutters) {
  if (contour.GetElements().empty()) return;
  const kr2dBoundingBox<double> box = contour.GetBoundingBox();
  // Grows with the distance from the origin, as rounding does: a box from (0, 0) to (300, 400)
  // gives 5.01e-10.
  const double shortest = (box.min.Length() + box.max.Length() + 1) * 1e-12;
  const auto tree = krBoundingBoxesTree::Build(cutters);
  // Gathered apart, so that the list isn't changed while it is walked and a cutter that raises
  // leaves the contour as it was.
  std::vector<kr2dContour<double>::Element> pieces;
  for (const auto& element : std::as_const(contour).GetElements()) {
    const std::vector<double> kept = GetKeptIntervals(*element, cutters, tree);
    for (size_t i = 0; i < kept.size(); i += 2) {
      if (kept[i + 1] - kept[i] <= 1e-12) continue;
      const auto piece = GetSubGeometry(*element, kept[i], kept[i + 1]);
      if (piece->GetLength() > shortest) pieces.push_back(piece);
    }
  }
  contour.GetElements() = std::move(pieces);
}

}  // namespace intersect
