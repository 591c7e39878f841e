/*
 * Describes convex shapes by a function that returns their farthest point in a direction, and
 * finds the nearest points of two placed shapes, convex or made of triangles. Convex pairs go
 * straight to FindNearestPoints; with triangles the search runs through their tree in the frame of
 * one set, and the points are moved back at the end. The best pair found so far serves as the
 * limit for the rest of the search. The Create functions build shapes about the origin or combine
 * the functions of two others.
 */
#include "collision/checking/krshape.h"

#include <algorithm>
#include <cmath>

namespace dt {

namespace {

using Box = cadcam::kr3dBoundingBox<double>;
using cadcam::krTriangleCorners;

// Answers for a convex shape in the frame that the placement leads to.
class PlacedFarthest {
 public:
  // Both arguments are kept by reference and must outlive this object.
  PlacedFarthest(const krShape& shape, const Placement& placement)
      : farthest_(shape.GetFarthest()), placement_(placement) {}

  Point operator()(const Point& direction) const {
    // The dot products with the columns apply the transposed matrix, which turns the direction
    // into the shape's own frame; the point found there is then placed.
    const Point inFrame(direction.Dot(placement_.GetColumn(0)), direction.Dot(placement_.GetColumn(1)),
                        direction.Dot(placement_.GetColumn(2)));
    return farthest_(inFrame).Transform(placement_);
  }

 private:
  const krShape::Farthest& farthest_;
  const Placement& placement_;
};

// Farther off than all that lies within the limit.
krNearestPoints BeginBeyond(double limit) {
  // The next larger number lets a pair at exactly the limit pass the strict comparison in
  // KeepNearer. With a limit of 0, touching shapes at distance 0 are still found; if nothing is,
  // the distance stays above the limit.
  return {std::nextafter(std::max(limit, 0.0), HUGE_VAL), {}, {}};
}

void KeepNearer(const krNearestPoints& other, krNearestPoints& best) {
  if (other.distance < best.distance) best = other;
}

// In the frame of the triangles.
krNearestPoints FindNearest(const cadcam::krTriangleTree& triangles, const krShape& convex,
                            const Placement& placement, double limit) {
  const PlacedFarthest farthest(convex, placement);
  krNearestPoints best = BeginBeyond(limit);
  const auto getDistance = [&](const auto& thing) {
    return FindNearestPoints([&](const Point& direction) { return GetFarthestCorner(thing, direction); },
                             farthest, best.distance);
  };
  triangles.VisitNearest(
      [&](const Box& box) { return getDistance(box).distance; },
      [&] { return best.distance > 0 ? best.distance : -1; },
      [&](uint32_t, const krTriangleCorners& piece) { KeepNearer(getDistance(piece), best); });
  return best;
}

// The placement leads from a into the frame of b, and both points of the result lie in that frame.
krNearestPoints FindNearest(const cadcam::krTriangleTree& a, const Placement& placement,
                            const cadcam::krTriangleTree& b, double limit) {
  krNearestPoints best = BeginBeyond(limit);
  VisitNearTriangles(
      a, placement, b, [&] { return best.distance > 0 ? best.distance : -1; },
      [&](uint32_t, const krTriangleCorners& piece, uint32_t, const krTriangleCorners& otherPiece) {
        KeepNearer(GetNearestPoints(piece, otherPiece, best.distance), best);
      });
  return best;
}

}  // namespace

Box krShape::GetBoundingBox(const Placement& placement) const {
  Box box;
  // The farthest points along both senses of each axis bound a convex shape exactly, so six
  // questions are enough.
  if (IsConvex()) {
    const PlacedFarthest farthest(*this, placement);
    for (const Point& direction : {Point(1, 0, 0), Point(0, 1, 0), Point(0, 0, 1)}) {
      box.Extend(farthest(direction));
      box.Extend(farthest(-direction));
    }
    return box;
  }
  for (const krTriangleCorners& triangle : triangles_->GetTriangles()) {
    // Each corner is a copy, because Transform changes the point it is called on.
    for (Point corner : {triangle.p0, triangle.p1, triangle.p2}) box.Extend(corner.Transform(placement));
  }
  return box;
}

krShape CreateBox(const Point& edgeLengths) {
  const Box box(edgeLengths * -0.5, edgeLengths * 0.5);
  return krShape([box](const Point& direction) { return GetFarthestCorner(box, direction); });
}

krShape CreateSphere(double radius) {
  return krShape([radius](const Point& direction) {
    const double length = direction.Length();
    // Without a direction all points are equally far, so any one will do, and the division by 0 is
    // avoided. A radius of 10 and the direction (0, 3, 4) give (0, 6, 8).
    return length > 0 ? direction * (radius / length) : Point(radius, 0, 0);
  });
}

namespace {

// On a circle around the y axis.
Point GetFarthestOnCircle(double radius, double y, const Point& direction) {
  const double length = std::hypot(direction.x, direction.z);
  // A direction along the y axis favours no point of the circle, so one is picked.
  if (length == 0) return {radius, y, 0};
  return {direction.x * radius / length, y, direction.z * radius / length};
}

// A shape made of triangles can't be combined. The callers' lambdas copy the function returned
// here, so the new shape doesn't depend on the lifetime of a and b.
const krShape::Farthest& RequireConvex(const krShape& shape) {
  KR_ASSERT(shape.IsConvex());
  return shape.GetFarthest();
}

}  // namespace

krShape CreateCylinder(double radius, double height) {
  return krShape([=](const Point& direction) {
    return GetFarthestOnCircle(radius, direction.y > 0 ? height / 2 : -height / 2, direction);
  });
}

krShape CreateCone(double radius, double height) {
  return krShape([=](const Point& direction) {
    // The farthest point of a cone is its tip or lies on its rim. With radius 3, height 4 and the
    // direction (1, 1, 0) the rim reaches 3 - 2 = 1 and the tip 2, so the tip wins.
    const Point rim = GetFarthestOnCircle(radius, -height / 2, direction), tip(0, height / 2, 0);
    return direction.Dot(rim) > direction.Dot(tip) ? rim : tip;
  });
}

krShape CreateSegment(const Point& start, const Point& end) {
  return krShape([=](const Point& direction) { return direction.Dot(end - start) > 0 ? end : start; });
}

krShape CreateMinkowskiSum(const krShape& a, const krShape& b) {
  return krShape([farthestA = RequireConvex(a), farthestB = RequireConvex(b)](const Point& direction) {
    // The farthest point of a sum is the sum of the farthest points; a segment and a sphere make a
    // capsule this way.
    return farthestA(direction) + farthestB(direction);
  });
}

krShape CreateHull(const krShape& a, const krShape& b) {
  return krShape([farthestA = RequireConvex(a), farthestB = RequireConvex(b)](const Point& direction) {
    const Point p = farthestA(direction), q = farthestB(direction);
    // The hull reaches as far as the one of its two shapes that reaches farther.
    return direction.Dot(p) > direction.Dot(q) ? p : q;
  });
}

krNearestPoints GetNearestPoints(const krPlacedShape& a, const krPlacedShape& b, double limit) {
  if (a.shape.IsConvex() && b.shape.IsConvex()) {
    return FindNearestPoints(PlacedFarthest(a.shape, a.placement), PlacedFarthest(b.shape, b.placement),
                             limit);
  }
  // Swapping puts the triangles first, so this calls itself just once, and the points are swapped
  // back to match the caller's order.
  if (a.shape.IsConvex()) {
    const krNearestPoints swapped = GetNearestPoints(b, a, limit);
    return {swapped.distance, swapped.b, swapped.a};
  }
  // In the frame of one set of triangles.
  const Placement& frame = b.shape.IsConvex() ? a.placement : b.placement;
  // Leads from the other shape into the chosen frame, so that one tree of triangles can be
  // searched as it stands.
  const Placement other = frame.Inverse() * (b.shape.IsConvex() ? b.placement : a.placement);
  krNearestPoints result = b.shape.IsConvex()
                               ? FindNearest(a.shape.GetTriangles(), b.shape, other, limit)
                               : FindNearest(a.shape.GetTriangles(), other, b.shape.GetTriangles(), limit);
  // Only the points go back to the common frame. The distance is kept as measured, so the
  // placement of that frame must preserve lengths.
  result.a.Transform(frame);
  result.b.Transform(frame);
  return result;
}

}  // namespace dt
