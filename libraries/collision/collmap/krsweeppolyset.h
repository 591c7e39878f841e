// Regions of a plane whose coordinates are angles in radians, such as the directions in which a tool is free.
//
// A region is a row of columns along x. Each holds the same sorted boundaries in y (start, end, start, ...)
// up to the next column; the last column is empty. Angles that wrap lie in [-pi, pi].
#pragma once

#include <vector>

#include "mathdef/krboundingbox.h"

namespace collMap {

class KR_EXPORT krSweepPolySet {
 public:
  using Boundaries = std::vector<double>;
  struct krColumn {
    double x;
    Boundaries boundaries;
    friend bool operator==(const krColumn&, const krColumn&) = default;
  };

  bool IsEmpty() const { return columns_.empty(); }
  const std::vector<krColumn>& GetColumns() const { return columns_; }
  void Clear() { columns_.clear(); }

  // The region from x on. An x that doesn't grow and an odd number of boundaries raise a krException.
  void AddCrossSection(double x, Boundaries boundaries);

  friend bool operator==(const krSweepPolySet&, const krSweepPolySet&) = default;

 private:
  std::vector<krColumn> columns_;
};

using krMapPoint = cadcam::krTPoint2d<double>;

// Empty unless both half sizes are positive.
KR_EXPORT krSweepPolySet MakeRectangle(double halfWidth, double halfHeight, const krMapPoint& center = {});
// The same region with x and y exchanged.
KR_EXPORT krSweepPolySet Transpose(const krSweepPolySet& set);

KR_EXPORT krSweepPolySet Intersect(const krSweepPolySet& a, const krSweepPolySet& b);
// What of a lies outside b.
KR_EXPORT krSweepPolySet Subtract(const krSweepPolySet& a, const krSweepPolySet& b);
// Of the parts of a that hang together, also round the circle of y, those that share something with b.
KR_EXPORT krSweepPolySet GetPartsMeeting(const krSweepPolySet& a, const krSweepPolySet& b);

// Grown by the margin up and down, round the circle of y.
KR_EXPORT krSweepPolySet DilateY(const krSweepPolySet& set, double margin);
// The part of b that a covers when it is grown in this way, in x as well. With negative margins it loses them
// at both ends.
KR_EXPORT krSweepPolySet IntersectWithDilated(const krSweepPolySet& a, const krSweepPolySet& b,
                                              double marginX, double marginY);
// Every interval in y loses the margin at both ends.
KR_EXPORT krSweepPolySet ErodeY(const krSweepPolySet& set, double margin);
// For x a polar angle and y the azimuth: takes the same angle from every azimuth interval wherever it lies on
// the sphere. A negative one is added.
KR_EXPORT krSweepPolySet ErodeAzimuthOnSphere(const krSweepPolySet& set, double margin);
// The slopes of a at which a straight line from the origin is in b after the distance, with b repeated round
// the circle of x.
KR_EXPORT krSweepPolySet IntersectWithScaledPeriodic(const krSweepPolySet& a, const krMapPoint& origin,
                                                     double distance, const krSweepPolySet& b);

KR_EXPORT bool IsInside(const krSweepPolySet& set, const krMapPoint& point, bool isBoundaryInside);
KR_EXPORT double GetArea(const krSweepPolySet& set);
// What the region covers of each axis.
KR_EXPORT krSweepPolySet::Boundaries GetXProjection(const krSweepPolySet& set);
KR_EXPORT krSweepPolySet::Boundaries GetYProjection(const krSweepPolySet& set);
// In front of the region the section where it begins.
KR_EXPORT krSweepPolySet::Boundaries GetCrossSectionAt(const krSweepPolySet& set, double x);
KR_EXPORT krSweepPolySet::Boundaries GetCrossSectionAlongY(const krSweepPolySet& set, double y);
// The smallest range round each circle that covers the region; its ends may lie above pi.
KR_EXPORT cadcam::kr2dBoundingBox<double> GetPeriodicBounds(const krSweepPolySet& set);

struct krNearestPoint {
  krMapPoint point;
  double squaredDistance = 1e308;
};
enum class krXAxis { Angle, Line };
// The nearest point if it is nearer than the best one so far, else that one.
KR_EXPORT krNearestPoint FindNearestPoint(const krSweepPolySet& set, const krMapPoint& to,
                                          krXAxis xAxis = krXAxis::Angle, const krNearestPoint& best = {});
// The nearest one as directions, x being the azimuth and y the angle to the axis; `to` where the set is
// empty.
KR_EXPORT krMapPoint FindNearestDirection(const krSweepPolySet& set, const krMapPoint& to);
// The region's point nearest to the middle of its bounds; (0, 0) for an empty one.
KR_EXPORT krMapPoint GetCenterPoint(const krSweepPolySet& set);

}  // namespace collMap
