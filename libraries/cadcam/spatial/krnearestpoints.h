// The nearest points of two convex bodies that are known by their farthest points only.
#pragma once

#include <cmath>

#include "cadcam/spatial/closestpointontriangle.h"
#include "mathdef/krboundingbox.h"

namespace dt {

using Point = cadcam::krTPoint3d<double>;

struct krNearestPoints {
  double distance;  // 0 when the bodies meet
  Point a, b;
};

// Up to four points of the difference of two bodies, each with the points that it comes from.
class KR_EXPORT krDifferenceSimplex {
 public:
  // False when the point is there already.
  bool Add(const Point& a, const Point& b);
  // Goes to the point that is nearest to the origin and keeps the corners that it lies between. False when
  // the origin is inside.
  bool Reduce();

  const Point& GetNearest() const { return nearest_; }
  krNearestPoints GetResult() const;

 private:
  struct Corner {
    Point difference, a, b;
    double weight;
  };
  void Keep(std::initializer_list<Corner> corners);
  void ReduceToSegment(const Corner& a, const Corner& b);
  void ReduceToTriangle(const Corner& a, const Corner& b, const Corner& c);
  bool ReduceTetrahedron();

  Corner corners_[4];
  int count_ = 0;
  Point nearest_;
};

// farthestA(direction) answers the point of the body that lies farthest in the direction, which has any
// length. The search ends when the distance turns out to exceed the limit: then the points don't count, and
// the distance is one beyond the limit.
template <class FarthestA, class FarthestB>
krNearestPoints FindNearestPoints(const FarthestA& farthestA, const FarthestB& farthestB, double limit) {
  krDifferenceSimplex simplex;
  const Point start(1, 0, 0);
  simplex.Add(farthestA(-start), farthestB(start));
  simplex.Reduce();
  constexpr int kMostSteps = 100;  // round bodies take some 10
  for (int step = 0; step < kMostSteps; ++step) {
    const Point v = simplex.GetNearest();
    const double square = v.SquaredLength();
    if (square == 0) break;
    const Point a = farthestA(-v), b = farthestB(v);
    const double ahead = v.Dot(a - b);  // over the length of v: no point is nearer
    if (ahead > 0 && ahead * ahead > limit * limit * square) return {ahead / std::sqrt(square), a, b};
    if (square - ahead <= 1e-12 * square || !simplex.Add(a, b)) break;
    if (!simplex.Reduce()) break;
    if (!(simplex.GetNearest().SquaredLength() < square)) break;  // only rounding is left
  }
  return simplex.GetResult();
}

// Of two triangles, which may be as thin as a line or a point.
KR_EXPORT krNearestPoints GetNearestPoints(const cadcam::krTriangleCorners& a,
                                           const cadcam::krTriangleCorners& b, double limit);

inline const Point& GetFarthestCorner(const cadcam::krTriangleCorners& triangle, const Point& direction) {
  const double d0 = direction.Dot(triangle.p0), d1 = direction.Dot(triangle.p1),
               d2 = direction.Dot(triangle.p2);
  return d0 >= d1 ? (d0 >= d2 ? triangle.p0 : triangle.p2) : (d1 >= d2 ? triangle.p1 : triangle.p2);
}

inline Point GetFarthestCorner(const cadcam::kr3dBoundingBox<double>& box, const Point& direction) {
  return {direction.x > 0 ? box.max.x : box.min.x, direction.y > 0 ? box.max.y : box.min.y,
          direction.z > 0 ? box.max.z : box.min.z};
}

}  // namespace dt
