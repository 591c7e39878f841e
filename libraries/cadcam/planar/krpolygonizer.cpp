/*
 * Approximates contours by polylines and returns them only once they pass a check for
 * self-intersections. Contours are first turned into polylines and tidied. If these fail the
 * check, slivers are dropped, and if that isn't enough, crossings are resolved with a growing
 * tolerance until a result passes. Whether polylines are checked together or one by one depends on
 * whether the contours themselves meet.
 */
#include "cadcam/planar/krpolygonizer.h"

#include <algorithm>

#include "cadcam/contours/removepoints.h"
#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/intersect/krintersection.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/measure/kr2dpolylinereduction.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/planar/kr2dselfintersectionresolver.h"
#include "cadcam/spatial/krboundingboxestree.h"

namespace cadcam::krPolygonizer {
namespace {

using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using PolyLines = std::vector<PolyLine>;
using Contours = std::vector<kr2dContour<double>>;

// The steps share the tolerance: a half goes to the chords and a thousandth to each of the two
// clean-ups, which leaves room for the eighth that resolving may use later.
PolyLines PolygonizeContours(const Contours& contours, double tolerance, bool reducePoints) {
  PolyLines polylines = kr2dGeometryPolygonizer<double>::PolygonizeContours(contours, tolerance / 2);
  for (PolyLine& polyline : polylines) {
    // The distance is squared, so ends up to 1e-12 apart are joined.
    if (SquaredDistance(polyline.GetStartPoint(), polyline.GetEndPoint()) <= 1e-24) polyline.Close();
    polyline = kr2dPolyLineUtils::RemoveShortSegments(polyline, tolerance / 1000);
    if (reducePoints) kr2dPolyLineUtils::RemovePoints(polyline, tolerance / 1000, true);
  }
  // Three points that close, such as A, B, A, run out and back and enclose nothing.
  std::erase_if(polylines, [](const PolyLine& polyline) {
    const size_t count = polyline.GetPoints().size();
    return count < 2 || (count == 3 && polyline.IsClosed());
  });
  return polylines;
}

// Whether all points lie that near to the line between two of them.
bool IsSliver(const PolyLine& polyline, double width) {
  const auto& points = polyline.GetPoints();
  const auto findFarthest = [&](const Point& from) {
    return *std::max_element(points.begin(), points.end(), [&](const Point& a, const Point& b) {
      return SquaredDistance(a, from) < SquaredDistance(b, from);
    });
  };
  // Two passes find a long extent without comparing all pairs. There must be at least one point,
  // which PolygonizeContours ensures.
  const Point end = findFarthest(points[0]), start = findFarthest(end);
  return std::all_of(points.begin(), points.end(), [&](const Point& p) {
    return krMinSquaredDistance::PointToSegment2d(p, start, end) <= width * width;
  });
}

bool HaveCommonPoints(const Contours& contours) {
  std::vector<kr2dBoundingBox<double>> boxes;
  for (const auto& contour : contours) boxes.push_back(contour.GetBoundingBox().Inflate(1e-12));
  const krBoundingBoxesTree tree(boxes);
  bool found = false;
  for (size_t i = 0; i < contours.size() && !found; ++i) {
    tree.Traverse(boxes[i], [&](size_t j) {
      // Each pair is tested once, for i < j. Every candidate overwrites found, so a hit has to end
      // the traversal.
      return found = i < j && krIntersection::ContoursIntersect(contours[i], contours[j]);
    });
  }
  return found;
}

}  // namespace

PolyLines PolygonizeIntersectionFree(const Contours& contours, double tolerance, bool reducePoints,
                                     bool contoursMayIntersect) {
  const bool mayCross = contoursMayIntersect && HaveCommonPoints(contours);
  const auto isSound = [&](const PolyLines& polylines) {
    if (!mayCross) return !kr2dSelfIntersectionChecker::HasSelfIntersectionsOrFoldBacks(polylines);
    return std::none_of(polylines.begin(), polylines.end(), [](const PolyLine& polyline) {
      return kr2dSelfIntersectionChecker::HasSelfIntersections(polyline);
    });
  };
  PolyLines polylines = PolygonizeContours(contours, tolerance, reducePoints);
  if (isSound(polylines)) return polylines;
  std::erase_if(polylines, [&](const PolyLine& polyline) { return IsSliver(polyline, tolerance / 1000); });
  if (isSound(polylines)) return polylines;
  // The smallest tolerance comes first, so that corners move as little as possible: for 0.128 the
  // tries are 0.001, 0.002, 0.004, 0.008 and 0.016. Each starts again from the unresolved
  // polylines. An empty result doesn't count as a success.
  for (const double divisor : {128, 64, 32, 16, 8}) {
    const PolyLines resolved = kr2dSelfintersectionResolver::Resolve(polylines, tolerance / divisor);
    if (!resolved.empty() && isSound(resolved)) return resolved;
  }
  throw misc::krException(0,
                          L"cadcam::krPolygonizer::PolygonizeIntersectionFree: Unable to produce "
                          L"non-self-intersecting polyline");
}

}  // namespace cadcam::krPolygonizer
