/*
 * Answers intersection queries by turning the geometry into Wild Magic types, running the
 * library's Find and turning the points back. The ends of the lines are checked before a query is
 * built, since the library would otherwise end the process instead of raising an error.
 */
#include "cadcam/geometry/krlineintersectors.h"

#include <Wm5IntrLine3Box3.h>
#include <Wm5IntrSegment2Segment2.h>
#include <Wm5IntrSegment3Box3.h>

namespace cadcam {
namespace {

Wm5::Vector3d ToVector(const krTPoint3d<double>& p) {
  return {p.x, p.y, p.z};
}

// The box keeps the coordinate axes, and the library wants half sizes: a range of 0 to 4 in x
// becomes center 2 and extent 2.
Wm5::Box3d ToBox(const kr3dBoundingBox<double>& box) {
  const krTPoint3d<double> size = box.GetSize();
  return {ToVector(box.GetCenter()),
          Wm5::Vector3d::UNIT_X,
          Wm5::Vector3d::UNIT_Y,
          Wm5::Vector3d::UNIT_Z,
          size.x / 2,
          size.y / 2,
          size.z / 2};
}

// Wild Magic ends the process where products of coordinates overflow or are no numbers.
template <class Line>
void RequireUsableEnds(const Line& line) {
  constexpr double kFarthest = 1e75;
  // The test is written as "not farther" so that it also rejects NaN, for which each comparison is
  // false.
  if (line.GetStartPoint().Length() <= kFarthest && line.GetEndPoint().Length() <= kFarthest) return;
  throw misc::krException(0, L"Lines with ends that aren't finite or too far away can't be intersected");
}

// Only the two ends are read, so an arc or a polyline is treated as the straight segment between
// them.
Wm5::Segment2d ToSegment(const kr2dGeometry<double>& geometry) {
  RequireUsableEnds(geometry);
  const krTPoint2d<double> start = geometry.GetStartPoint(), end = geometry.GetEndPoint();
  return {Wm5::Vector2d(start.x, start.y), Wm5::Vector2d(end.x, end.y)};
}

// The query refers to the line and box it was built from, so callers keep both in locals that
// outlive this call.
template <class Query>
std::vector<krTPoint3d<double>> Find(Query query) {
  query.Find();
  std::vector<krTPoint3d<double>> points;
  for (int i = 0; i < query.GetQuantity(); ++i) {
    const Wm5::Vector3d& p = query.GetPoint(i);
    points.emplace_back(p[0], p[1], p[2]);
  }
  return points;
}

}  // namespace

std::vector<krTPoint3d<double>> IntersectLineWithBox(const kr3dLine<double>& line,
                                                     const kr3dBoundingBox<double>& box, bool isSegment) {
  RequireUsableEnds(line);
  const Wm5::Box3d solid = ToBox(box);
  const krTPoint3d<double> start = line.GetStartPoint(), end = line.GetEndPoint();
  if (isSegment) {
    const Wm5::Segment3d segment(ToVector(start), ToVector(end));
    // The last argument makes the box solid. With a box from 0 to 4 in x, a segment along x from 1
    // to 6 gives the points at 1 and 4.
    return Find(Wm5::IntrSegment3Box3d(segment, solid, true));
  }
  // The library expects a direction of unit length; Normalized is also what raises for a line of
  // no length.
  const Wm5::Line3d infinite(ToVector(start), ToVector((end - start).Normalized()));
  return Find(Wm5::IntrLine3Box3d(infinite, solid));
}

bool IntersectLines2d(const kr2dGeometry<double>& first, const kr2dGeometry<double>& second,
                      std::vector<krTPoint2d<double>>& points) {
  // Cleared first, so that no points of an earlier call remain when the segments miss each other
  // or an end is rejected.
  points.clear();
  const Wm5::Segment2d a = ToSegment(first), b = ToSegment(second);
  Wm5::IntrSegment2Segment2d query(a, b);
  query.Find();
  if (query.GetQuantity() == 1) {
    points.emplace_back(query.GetPoint(0)[0], query.GetPoint(0)[1]);
    return true;
  }
  // These are not the ends of the shared stretch: for 0 to 4 and 2 to 6 on one axis the points are
  // 0 and 4. A caller can tell this case from a miss by the points being there.
  if (query.GetQuantity() > 1) points = {first.GetStartPoint(), first.GetEndPoint()};
  return false;
}

}  // namespace cadcam
