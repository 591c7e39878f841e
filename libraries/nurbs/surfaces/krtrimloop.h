// One closed border of a trimmed surface, as hosts hand it in and get it back.
#pragma once

#include "nurbs/curves/krcurve.h"
#include "nurbs/surfaces/krtrimloopint.h"

class KR_EXPORT krTrimLoop {
 public:
  krTrimLoop() = default;  // without a curve
  // The curve lives in the parameter plane of the surface, or 2096 is raised.
  explicit krTrimLoop(const krCurve& curve) : loop_(curve.GetInt()) {}
  explicit krTrimLoop(const krTrimLoopInt& loop) : loop_(loop) {}
  const krTrimLoopInt& GetInt() const { return loop_; }

  // "No curve setup yet" without one.
  krCurve GetParameterSpaceLoop() const { return krCurve(loop_.GetCurve()); }

 private:
  krTrimLoopInt loop_;
};

// Of a curve in the parameter plane of its surface.
inline krTrimLoop MakeTrimLoop(kit::Curve curve) {
  return krTrimLoop(krCurve(krCurveInt(std::move(curve), krCurveSpace::parameterUV)));
}
