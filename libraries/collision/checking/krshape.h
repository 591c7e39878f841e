// Shapes for collision checks between solids: convex bodies, and sets of triangles and lines.
#pragma once

#include <functional>

#include "cadcam/spatial/krnearestpoints.h"
#include "cadcam/spatial/krtriangletree.h"
#include "mathdef/krmatrix.h"

namespace dt {

using Placement = cadcam::krMatrix<double, 4, 4>;  // a rigid motion

// Never changes, so objects and threads share it; copies cost little.
class KR_EXPORT krShape {
 public:
  // The point that lies farthest in a direction of any length.
  using Farthest = std::function<Point(const Point& direction)>;

  explicit krShape(Farthest farthest) : farthest_(std::move(farthest)) {}
  // Only the surfaces count: there is nothing inside. A triangle may be as thin as a line.
  explicit krShape(std::vector<cadcam::krTriangleCorners> triangles)
      : triangles_(misc::MakeAutoPointer<const cadcam::krTriangleTree>(std::move(triangles))) {}

  bool IsConvex() const { return static_cast<bool>(farthest_); }
  const Farthest& GetFarthest() const { return farthest_; }
  const cadcam::krTriangleTree& GetTriangles() const { return *triangles_; }
  cadcam::kr3dBoundingBox<double> GetBoundingBox(const Placement& placement) const;

 private:
  Farthest farthest_;
  misc::krAutoPointer<const cadcam::krTriangleTree> triangles_;
};

// All are centred at the origin; cylinders and cones stand along y, the cone with its tip above.
KR_EXPORT krShape CreateBox(const Point& edgeLengths);
KR_EXPORT krShape CreateSphere(double radius);
KR_EXPORT krShape CreateCylinder(double radius, double height);  // without a height, a disc
KR_EXPORT krShape CreateCone(double radius, double height);
KR_EXPORT krShape CreateSegment(const Point& start, const Point& end);  // or a point

// Of convex shapes: one swept over the other, and the smallest convex one around both.
KR_EXPORT krShape CreateMinkowskiSum(const krShape& a, const krShape& b);
KR_EXPORT krShape CreateHull(const krShape& a, const krShape& b);

struct krPlacedShape {
  const krShape& shape;
  const Placement& placement;
};
// In the world. Shapes farther apart than the limit answer some distance beyond it, and no points: so they
// take microseconds where the exact distance of large meshes takes milliseconds.
KR_EXPORT krNearestPoints GetNearestPoints(const krPlacedShape& a, const krPlacedShape& b,
                                           double limit = 1e308);

// Pairs of triangles that may be nearer than limit(), nearer boxes first: visit(number, placed piece, number,
// piece). The placement is that of the first tree in the frame of the second.
template <class Limit, class Visitor>
void VisitNearTriangles(const cadcam::krTriangleTree& a, const Placement& placement,
                        const cadcam::krTriangleTree& b, const Limit& limit, const Visitor& visit);

}  // namespace dt

#include "cadcam/spatial/visitneartriangles.h"
