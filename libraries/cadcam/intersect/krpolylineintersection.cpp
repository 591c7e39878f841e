/*
 * Finds where polylines meet points, curves and each other, and tells whether some part of one
 * lies inside, outside or on a closed one. For the latter, SegmentCutter splits a segment wherever
 * it meets the closed polyline, and the middle of each piece is placed with a krPointLocator. Box
 * tests come first in the polyline comparisons, so that distant shapes cost little. Segments are
 * numbered by their first points throughout, which ties the trees to the point lists.
 */
#include "cadcam/intersect/krpolylineintersection.h"

#include <algorithm>
#include <optional>

#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/intersect/krintersection.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krgeometryutils.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/measure/krsegmentintersection.h"

namespace cadcam::krIntersection {
namespace {

using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
using Line = kr2dLine<double>;
using PolyLine = kr2dPolyLine<double>;

Box GetBox(const Point& a, const Point& b) {
  Box box;
  box.SetFromCorners(a, b);
  return box;
}

// Cuts segments where they meet a closed polyline.
class SegmentCutter {
 public:
  // Keeps references, so the polyline and the locator must outlive the cutter. The locator must
  // have been built from this very polyline, because the numbers from its tree are used as indices
  // into the points.
  SegmentCutter(const PolyLine& closed, const krPointLocator& locator)
      : points_(closed.GetPoints()),
        locator_(locator),
        scale_(GetLargestCoordinate(locator.GetTree().GetBox())) {}

  // From 0 to 1, ascending, both included.
  const std::vector<double>& Cut(const Point& a, const Point& b) {
    // The buffer is used again for each segment; a result holds only until the next call.
    parameters_ = {0, 1};
    Box box = GetBox(a, b);
    // Rounding errors grow with the coordinates: at 1000 the tolerance is 1e-9.
    const double tolerance = 1e-12 * std::max(scale_, GetLargestCoordinate(box));
    locator_.GetTree().Traverse(box.Inflate(tolerance), [&](size_t i) {
      // A closed polyline of one point has one segment in the tree, and the minimum makes it end
      // where it starts.
      const Point &c = points_[i], &d = points_[std::min(i + 1, points_.size() - 1)];
      if (SegmentsIntersect(a, b, c, d)) parameters_.push_back(GetSegmentParameter(a, b, c, d));
      // Rounding may hide that an end of one touches the other.
      const auto touches = [&](const Point& end, const Point& from, const Point& to, double& t) {
        Point nearest;
        return krMinSquaredDistance::PointToSegment2d(end, from, to, t, nearest) <= tolerance * tolerance;
      };
      double t;
      // An end that touches adds a second 0 or 1. The cut list then has more than two entries,
      // which tells IsSomeOfPolyLineIn that this segment meets something and can't be skipped.
      if (touches(a, c, d, t)) parameters_.push_back(0);
      if (touches(b, c, d, t)) parameters_.push_back(1);
      // Here t is the place along a-b. Where the segments run along each other, these two tests
      // cut at the ends of the shared stretch.
      if (touches(c, a, b, t)) parameters_.push_back(t);
      if (touches(d, a, b, t)) parameters_.push_back(t);
    });
    // The tree yields segments in no useful order, but neighbours in the list must bound a piece.
    // A segment from (0, 0) to (10, 0) through a square between x = 2 and x = 6 gives 0, 0.2, 0.6,
    // 1, with possible repeats.
    std::sort(parameters_.begin(), parameters_.end());
    return parameters_;
  }
  PointLocation Locate(const Point& p) const { return locator_.GetPointLocation(p, kPieceTolerance); }

 private:
  const std::vector<Point>& points_;
  const krPointLocator& locator_;
  double scale_;
  std::vector<double> parameters_;
};

// Whether a segment of the closed polyline may touch the other one.
bool ComesNear(const PolyLine& closed, const krPointLocator* prepared, const PolyLine& polyline) {
  // Errs on the side of true: overlapping boxes don't prove contact, but a false answer lets the
  // caller judge the whole polyline by one point.
  Box box = polyline.GetBoundingBox();
  const Box closedBox = prepared ? prepared->GetTree().GetBox() : closed.GetBoundingBox();
  const double scale = std::max(GetLargestCoordinate(box), GetLargestCoordinate(closedBox));
  box.Inflate(2 * kPieceTolerance + 1e-12 * scale);
  if (prepared) {
    bool meets = false;
    prepared->GetTree().Traverse(box, [&](size_t) { return meets = true; });
    return meets;
  }
  const std::vector<Point>& points = closed.GetPoints();
  for (size_t i = 1; i < points.size(); ++i) {
    if (kr2dBoundingBoxesOverlap(GetBox(points[i - 1], points[i]), box)) return true;
  }
  // With fewer than two points there were no segments to compare, so nothing is ruled out.
  return points.size() < 2;
}

}  // namespace

krBoundingBoxesTree BuildSegmentTree(const PolyLine& polyline) {
  const std::vector<Point>& points = polyline.GetPoints();
  std::vector<Box> boxes;
  // Makes one box fewer than there are points, and none for a single point, unlike the locator.
  for (size_t i = 1; i < points.size(); ++i) boxes.push_back(GetBox(points[i - 1], points[i]));
  return krBoundingBoxesTree(boxes);
}

bool IsPointOnPolyLine(const Point& p, const PolyLine& polyline) {
  if (polyline.GetPoints().empty()) return false;
  if (polyline.GetPoints().size() == 1) return p == polyline.GetPoints()[0];
  return krMinSquaredDistance::CalculateToGeometry(p, polyline) < 1e-24;
}

bool PolyLinesIntersect(const PolyLine& first, const PolyLine& second) {
  const std::vector<Point>&a = first.GetPoints(), &b = second.GetPoints();
  // A single point has no segments for the loop below, so it is tested by distance instead.
  if (a.size() == 1) return IsPointOnPolyLine(a[0], second);
  if (b.size() == 1) return IsPointOnPolyLine(b[0], first);
  const Box box = second.GetBoundingBox();
  if (!kr2dBoundingBoxesOverlap(first.GetBoundingBox(), box)) return false;
  const krBoundingBoxesTree tree = BuildSegmentTree(second);
  for (size_t i = 1; i < a.size(); ++i) {
    bool meet = false;
    tree.Traverse(GetBox(a[i - 1], a[i]),
                  [&](size_t j) { return meet = SegmentsIntersect(a[i - 1], a[i], b[j], b[j + 1]); });
    if (meet) return true;
  }
  return false;
}

bool GetLineParametersAlongPolyLine(const Line& line, const PolyLine& polyline,
                                    std::vector<double>& parameters) {
  // The list may already hold entries from earlier calls, so success means that it grew.
  const size_t before = parameters.size();
  const std::vector<Point>& points = polyline.GetPoints();
  const Point start = line.GetStartPoint(), end = line.GetEndPoint();
  for (size_t i = 1; i < points.size(); ++i) {
    if (!SegmentsIntersect(start, end, points[i - 1], points[i])) continue;
    // A line from (0, 0) to (10, 0) that is crossed at x = 4 gives 0.4, and gives it twice if two
    // segments join there.
    parameters.push_back(GetSegmentParameter(start, end, points[i - 1], points[i]));
  }
  return parameters.size() > before;
}

bool GetParametersAlongPolyLine(const kr2dGeometry<double>& geometry, const PolyLine& polyline,
                                std::vector<double>& parameters) {
  const size_t before = parameters.size();
  const std::vector<Point>& points = polyline.GetPoints();
  const bool isArc = krGeometryUtils::IsArc(geometry);
  IntersectWithSegments(geometry, polyline, [&](size_t i, const std::vector<IntersectionRecord>& records) {
    bool isStartFound = false;
    for (const IntersectionRecord& record : records) {
      parameters.push_back(record.first);
      // The second parameter runs along the segment, so about 0 means that its first point is
      // already in the list. The test below would add it again.
      isStartFound |= std::abs(record.second) <= 1e-12;
    }
    if (!isArc || isStartFound) return;
    // Rounding may take a point on the arc out of both segments that it joins.
    double t;
    Point nearest;
    const double distance = krMinSquaredDistance::CalculateToGeometry(points[i], geometry, t, nearest);
    // The distance is squared, so this is the same 1e-12 as in IsPointOnPolyLine.
    if (distance <= 1e-24) parameters.push_back(t);
  });
  return parameters.size() > before;
}

bool IsSomeOfPolyLineIn(const PolyLine& polyline, const PolyLine& closed, PointLocation location,
                        const krPointLocator* preparedClosed) {
  const std::vector<Point>& points = polyline.GetPoints();
  if (points.size() < 2) return false;
  // Apart from the closed polyline, all parts lie where the first point does.
  if (!ComesNear(closed, preparedClosed, polyline)) {
    return location == (preparedClosed ? preparedClosed->GetPointLocation(points[0], kPieceTolerance)
                                       : GetPointLocation(points[0], closed, kPieceTolerance));
  }
  // Holds the locator when the caller has none. It is declared before the cutter, which refers to
  // it, and so is destroyed after it.
  std::optional<krPointLocator> own;
  SegmentCutter cutter(closed, preparedClosed ? *preparedClosed : own.emplace(closed));
  // OnBoundary also serves as not yet known: it keeps the first segment from being skipped. After
  // a piece on the boundary the next segment is examined too, as it may leave to either side.
  PointLocation last = PointLocation::OnBoundary;
  for (size_t i = 1; i < points.size(); ++i) {
    const Point &a = points[i - 1], &b = points[i];
    const std::vector<double>& cuts = cutter.Cut(a, b);
    // A segment that meets nothing lies where the one before it ended.
    if (cuts.size() == 2 && last != PointLocation::OnBoundary) continue;
    for (size_t k = 1; k < cuts.size(); ++k) {
      // A piece between two cuts doesn't change sides, so its middle speaks for all of it. Cuts at
      // 0.2 and 0.6 are tested at 0.4.
      last = cutter.Locate(a + (b - a) * ((cuts[k - 1] + cuts[k]) / 2));
      if (last == location) return true;
    }
  }
  return false;
}

bool ClosedPolyLinesOverlap(const PolyLine& first, const PolyLine& second) {
  if (first.GetPoints().empty() || second.GetPoints().empty()) return false;
  if (!kr2dBoundingBoxesOverlap(first.GetBoundingBox(), second.GetBoundingBox())) return false;
  // The start points catch a polyline that lies wholly within the other, where the outlines never
  // meet: a square from 2 to 4 inside one from 0 to 10 is found by its corner. Other overlaps are
  // left to the segment test.
  return GetPointLocation(first.GetStartPoint(), second, 1e-12) == PointLocation::Inside ||
         GetPointLocation(second.GetStartPoint(), first, 1e-12) == PointLocation::Inside ||
         PolyLinesIntersect(first, second);
}

}  // namespace cadcam::krIntersection
