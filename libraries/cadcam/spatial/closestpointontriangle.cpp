#include "cadcam/spatial/closestpointontriangle.h"

namespace cadcam {

namespace {

using Point = krTPoint3d<double>;
using Region = krTriangleRegion;

Region ClassifyToSegment(const Point& p, const Point& start, const Point& end, Region atStart, Region atEnd,
                         Region between) {
  const Point direction = end - start;
  const double along = p.Dot(direction);
  if (along <= start.Dot(direction)) return atStart;
  return along > end.Dot(direction) ? atEnd : between;
}

Region ClassifyToLongestEdge(const krTriangleCorners& t, const Point& p) {
  const double a = SquaredDistance(t.p0, t.p1), b = SquaredDistance(t.p1, t.p2),
               c = SquaredDistance(t.p2, t.p0);
  if (a >= b && a >= c)
    return ClassifyToSegment(p, t.p0, t.p1, Region::Vertex0, Region::Vertex1, Region::Edge01);
  if (b >= c) return ClassifyToSegment(p, t.p1, t.p2, Region::Vertex1, Region::Vertex2, Region::Edge12);
  return ClassifyToSegment(p, t.p2, t.p0, Region::Vertex2, Region::Vertex0, Region::Edge20);
}

Point ProjectOnLine(const Point& p, const Point& start, const Point& end) {
  const Point direction = end - start;
  return start + direction * ((p - start).Dot(direction) / direction.SquaredLength());
}

}  // namespace

krTriangleRegion ClassifyPointToTriangle3d(const krTriangleCorners& triangle, const Point& p) {
  const auto& [p0, p1, p2] = triangle;
  const Point a = p1 - p0, b = p2 - p0, normal = a.Cross(b);
  const double aa = a.Dot(a), ab = a.Dot(b), bb = b.Dot(b), squaredNormal = normal.SquaredLength();
  // The normal means nothing when both edges are parallel up to rounding. How long they are doesn't matter:
  // fine meshes in inches have facets of a thousandth.
  if (squaredNormal <= 1e-16 * aa * bb) return ClassifyToLongestEdge(triangle, p);

  // How far p lies beyond each corner along the two edges at the first one.
  const Point from0 = p - p0;
  const double a0 = a.Dot(from0), b0 = b.Dot(from0), a1 = a0 - aa, b1 = b0 - ab, a2 = a0 - ab, b2 = b0 - bb;
  if (a0 <= 0 && b0 <= 0) return Region::Vertex0;
  if (a1 >= 0 && b1 <= a1) return Region::Vertex1;
  if (b2 >= 0 && a2 <= b2) return Region::Vertex2;
  // The weights of the second and third corner at the foot on the plane, but for a common factor; a weight is
  // negative beyond the edge between the other corners.
  const Point across = from0.Cross(normal);
  const double weight1 = -b.Dot(across), weight2 = a.Dot(across);
  if (weight2 < 0 && a0 >= 0 && a1 <= 0) return Region::Edge01;
  if (weight1 < 0 && b0 >= 0 && b2 <= 0) return Region::Edge20;
  if (weight1 + weight2 > squaredNormal && b1 >= a1 && a2 >= b2) return Region::Edge12;
  return Region::Face;
}

Point ClosestPointOnTriangle3d(const krTriangleCorners& triangle, const Point& p) {
  const auto& [p0, p1, p2] = triangle;
  switch (ClassifyPointToTriangle3d(triangle, p)) {
    case Region::Vertex0:
      return p0;
    case Region::Vertex1:
      return p1;
    case Region::Vertex2:
      return p2;
    case Region::Edge01:
      return ProjectOnLine(p, p0, p1);
    case Region::Edge12:
      return ProjectOnLine(p, p1, p2);
    case Region::Edge20:
      return ProjectOnLine(p, p2, p0);
    case Region::Face:
      break;
  }
  const Point normal = (p1 - p0).Cross(p2 - p0);
  return p - normal * ((p - p0).Dot(normal) / normal.SquaredLength());
}

}  // namespace cadcam
