// Whether points lie inside closed planar shapes.
//
// Crossings of a ray towards +x are counted, so that a shape may have several loops and holes. Loops that
// don't close give meaningless answers; only polylines are checked for it.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/intersect/krmonotonecurve.h"
#include "cadcam/spatial/krboundingboxestree.h"

namespace cadcam {

// A point within the tolerance of the boundary lies on it.
enum class PointLocation : uint32_t { Outside, Inside, OnBoundary };

KR_EXPORT PointLocation GetPointLocation(const krTPoint2d<double>& p, const kr2dPolyLine<double>& polyline,
                                         double tolerance);
KR_EXPORT PointLocation GetPointLocation(const krTPoint2d<double>& p, const kr2dContour<double>& contour,
                                         double tolerance);

// How a ray from a point towards +x meets a shape.
struct krRayIntersection {
  size_t crossings = 0;
  size_t touches = 0;  // curves within the tolerance of the point; they are not among the crossings
  PointLocation GetLocation() const {
    if (touches > 0) return PointLocation::OnBoundary;
    return crossings % 2 == 1 ? PointLocation::Inside : PointLocation::Outside;
  }
};

// A shape that is prepared for many points.
class KR_EXPORT krPointLocator {
 public:
  using Point = krTPoint2d<double>;

  // Arcs may turn back along an axis here; they are split.
  explicit krPointLocator(const kr2dContour<double>& contour);
  // Lines and arcs in any order. Those that turn back along an axis raise.
  explicit krPointLocator(const std::vector<kr2dContour<double>::Element>& curves);
  explicit krPointLocator(std::vector<krMonotoneCurve> curves);
  // The segments, numbered by their first points. An open polyline raises.
  explicit krPointLocator(const kr2dPolyLine<double>& polyline);

  krRayIntersection CountRightRayIntersection(const Point& p, double tolerance) const;
  PointLocation GetPointLocation(const Point& p, double tolerance) const;
  // The boxes of the curves.
  const krBoundingBoxesTree& GetTree() const { return tree_; }

 private:
  std::vector<krMonotoneCurve> curves_;
  krBoundingBoxesTree tree_;
};

// Whether the inner polyline lies in the region that the closed outer one bounds; it may touch the boundary
// and run along it. An empty outer polyline has no inside; an empty inner one raises. With the outer one
// prepared, many others are told faster.
KR_EXPORT bool IsPolygonInsidePolygon(const kr2dPolyLine<double>& outer, const kr2dPolyLine<double>& inner,
                                      const krPointLocator* preparedOuter = nullptr);

}  // namespace cadcam
