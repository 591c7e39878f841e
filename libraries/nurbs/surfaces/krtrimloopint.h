// One closed border of a trimmed surface: a curve in the surface's parameter plane.
#pragma once

#include "cadcam/intersect/krpointlocation.h"
#include "nurbs/curves/krcurveint.h"
#include "nurbs/kit/kitcurveonsurface.h"

class KR_EXPORT krTrimLoopInt {
 public:
  // Closed: the last point equals the first.
  using Polygon = std::vector<kit::ParameterPoint>;

  krTrimLoopInt() = default;  // without a curve
  // A curve that doesn't live in a parameter plane raises krKRShapeDepotException 2096.
  explicit krTrimLoopInt(const krCurveInt& curve);

  // "No curve setup yet" without one.
  const krCurveInt& GetCurve() const;
  // For a loop that has no curve yet; else it raises "Shouldn't replace parameterspaceloop".
  void SetParameterSpaceLoop(const krCurveInt& curve);
  // A box around the curve. Empty without a curve.
  const cadcam::kr2dBoundingBox<double>& GetCurveBox() const { return box_; }

  // Follows the curve; drawn on the surface, it stays within the tolerance. Raises krKRShapeDepotException
  // 2150 with the reason in its history.
  Polygon ComputePolygon(const kit::Surface& surface, double tolerance) const;
  // Keeps such a polygon, unless there is one for the same tolerance, within 1e-5.
  void EnsurePolygon(const kit::Surface& surface, double tolerance);
  // Cuts the curve back to the parameters of the surface; see krCurveInt::Trim. A kept polygon is made anew.
  void TrimToSurfaceBounds(const kit::Surface& surface, double tolerance);
  void ResetPolygon() { polygon_ = {}; }
  bool IsPolygonValid() const { return polygon_.IsSet(); }
  // Without a polygon these raise "No permanent polygon computed for this trim loop".
  const Polygon& GetPolygon() const { return GetKept().points; }
  bool IsPolygonClockwise() const { return GetKept().isClockwise; }
  cadcam::PointLocation GetPointLocation(const kit::ParameterPoint& p, double tolerance) const {
    return GetKept().locator.GetPointLocation(p, tolerance);
  }
  double GetMinU() const { return GetKept().box.min.x; }
  double GetMaxU() const { return GetKept().box.max.x; }
  double GetMinV() const { return GetKept().box.min.y; }
  double GetMaxV() const { return GetKept().box.max.y; }

 private:
  struct Kept {
    Polygon points;
    double tolerance;
    bool isClockwise;
    cadcam::kr2dBoundingBox<double> box;
    cadcam::krPointLocator locator;
  };
  const Kept& GetKept() const;

  misc::krAutoPointer<const Kept> polygon_;
  krCurveInt curve_;
  cadcam::kr2dBoundingBox<double> box_;
};
