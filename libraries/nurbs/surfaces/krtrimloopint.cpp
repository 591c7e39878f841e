#include "nurbs/surfaces/krtrimloopint.h"

#include "misc/krkrshapedepotexception.h"

krTrimLoopInt::krTrimLoopInt(const krCurveInt& curve) {
  const krCurveSpace space = curve.GetSpaceModel();
  if (space != krCurveSpace::parameterUV && space != krCurveSpace::nativeSpace) {
    throw krKRShapeDepotException(2096);
  }
  SetParameterSpaceLoop(curve);
}

const krCurveInt& krTrimLoopInt::GetCurve() const {
  if (!curve_.GetCurve()) throw misc::krException(0, L"No curve setup yet");
  return curve_;
}

void krTrimLoopInt::SetParameterSpaceLoop(const krCurveInt& curve) {
  if (curve_.GetCurve()) throw misc::krException(0, L"Shouldn't replace parameterspaceloop");
  curve_ = curve;
  if (!curve.GetCurve()) return;
  for (const cadcam::krControlPoint& p : curve.GetCurve()->points)
    box_.Extend({p.x / p.weight, p.y / p.weight});
}
