// One closed border of a trimmed surface: a curve in the surface's parameter plane.
#pragma once

#include "nurbs/curves/krcurveint.h"

class KR_EXPORT krTrimLoopInt {
 public:
  krTrimLoopInt() = default;  // without a curve
  // A curve that doesn't live in a parameter plane raises krKRShapeDepotException 2096.
  explicit krTrimLoopInt(const krCurveInt& curve);

  // "No curve setup yet" without one.
  const krCurveInt& GetCurve() const;
  // For a loop that has no curve yet; else it raises "Shouldn't replace parameterspaceloop".
  void SetParameterSpaceLoop(const krCurveInt& curve);
  // A box around the curve. Empty without a curve.
  const cadcam::kr2dBoundingBox<double>& GetCurveBox() const { return box_; }

 private:
  krCurveInt curve_;
  cadcam::kr2dBoundingBox<double> box_;
};
