/*
 * Builds planar arcs, either through three points or as the transition between two lines. The
 * general three-point function first sorts out equal and collinear points, because the arc
 * function it then calls raises on them. The function for two lines takes or computes a center,
 * checks it against both lines, and compares the finished arc with the given radius before handing
 * it out.
 */
#include "cadcam/contours/krarccreator.h"

#include "cadcam/measure/krinfinitelines.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/measure/krplanarmeasures.h"

namespace cadcam::krArcCreator {
namespace {

using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;

Point GetCircleCenter(const Point& start, const Point& middle, const Point& end) {
  Point center;
  double radius;
  if (GetCircleThroughPoints(start, middle, end, center, radius)) return center;
  throw misc::krException(0, L"GetCircleCenter trough tree points failed.");
}

Point GetDirection(const Line& line) {
  return line.GetEndPoint() - line.GetStartPoint();
}

Point Turn90(const Point& direction) {
  return {-direction.y, direction.x};
}

// The center of the arc that touches both lines where it joins them.
std::optional<Point> ComputeTangentCenter(const Line& first, const Line& second) {
  const Point from = first.GetEndPoint(), to = second.GetStartPoint();
  const Point d1 = GetDirection(first), d2 = GetDirection(second);
  // Normals of parallel lines do not cross in a single point, so only a half circle is possible,
  // and only when the ends lie straight across from each other. A line ending at (1, 0) towards +x
  // and one starting at (1, 2) towards -x give the center (1, 1).
  if (std::abs(d1.Cross(d2)) <= 1e-12) {
    if (std::abs((to - from).Dot(d1)) <= 1e-12) return (from + to) * 0.5;
    return std::nullopt;
  }
  Point center;
  krIntersection::GetLinesIntersectionPoint({from, from + Turn90(d1)}, {to, to + Turn90(d2)}, center);
  return center;
}

}  // namespace

misc::krAutoPointer<Arc> CreateArcThroughThreePoints(const Point& start, const Point& middle,
                                                     const Point& end) {
  if (start == end) {
    return misc::MakeAutoPointer<Arc>((start + middle) * 0.5, Distance(start, middle) * 0.5, 0.0, 360.0);
  }
  if (start == middle || middle == end) {
    throw misc::krException(0, L"Impossible to create arc through three points where some points coincide.");
  }
  // The sign tells on which side of the chord the middle lies. From (1, 0) over (0, 1) to (-1, 0)
  // the product is 2, so the arc runs counter-clockwise.
  const bool isClockwise = (start - end).Cross(middle - end) < 0;
  return misc::MakeAutoPointer<Arc>(GetCircleCenter(start, middle, end), start, end, isClockwise);
}

misc::krAutoPointer<kr2dGeometry<double>> CreateThroughThreePoints(const Point& start, const Point& middle,
                                                                   const Point& end) {
  if (start == end) {
    if (middle == start) return nullptr;
    return CreateArcThroughThreePoints(start, middle, end);
  }
  const double scale = std::max({std::abs(start.x), std::abs(start.y), std::abs(middle.x), std::abs(middle.y),
                                 std::abs(end.x), std::abs(end.y)});
  // A cross product grows with the square of the coordinates, and so does its rounding error. At
  // coordinates around 1000 the limit is about 1e-6.
  const double tolerance = (scale * scale + 1) * 1e-12;
  if (std::abs((middle - start).Cross(end - start)) <= tolerance) {
    const bool isBetween =
        (end - start).Dot(middle - start) >= -tolerance && (middle - end).Dot(start - end) >= -tolerance;
    if (!isBetween) return nullptr;
    return misc::MakeAutoPointer<Line>(start, end);
  }
  const misc::krAutoPointer<Arc> arc = CreateArcThroughThreePoints(start, middle, end);
  // The scale cannot be zero here, since start and end differ.
  if (arc->GetRadius() / scale > 1000) return misc::MakeAutoPointer<Line>(start, end);
  return arc;
}

misc::krAutoPointer<Arc> CreateArcBetweenLines(const Line& first, const Line& second, double radius,
                                               double tolerance, const std::optional<Point>& givenCenter,
                                               bool keepDirection) {
  const std::optional<Point> center = givenCenter ? givenCenter : ComputeTangentCenter(first, second);
  if (!center) throw misc::krException(0, L"Arc creator - the center cannot be computed");
  const double toFirst = std::sqrt(krMinSquaredDistance::CalculateToLine(*center, first));
  const double toSecond = std::sqrt(krMinSquaredDistance::CalculateToLine(*center, second));
  if (std::abs(toFirst - toSecond) > tolerance) {
    throw misc::krException(0, L"Arc creator - computed radii are different");
  }
  const Point start = first.GetEndPoint(), end = second.GetStartPoint();
  if (SquaredDistance(start, end) <= 1e-24) return nullptr;
  // With the center to the right of the first line's direction the arc must turn right. Heading +x
  // with the center below, the product is positive.
  const bool isClockwise = GetDirection(first).Cross(start - *center) > 0;
  const auto arc = misc::MakeAutoPointer<Arc>(*center, start, end, isClockwise);
  // The given radius does not shape the arc; it is only compared with the one that follows from
  // the center.
  if (std::abs(arc->GetRadius() - radius) > tolerance) {
    throw misc::krException(0, L"Arc creator - calculated and given radii are different");
  }
  if (!keepDirection && arc->GetSweepAngle() < -1e-12) arc->Reverse();
  return arc;
}

}  // namespace cadcam::krArcCreator
