/*
 * Joins the curves of each loop in the parameter plane and then makes the surface and its outer
 * loop fit each other. The outer loop is made first, because the inner ones are moved to its
 * period and the fitting goes by its box. The surface passed in is written last, so that an
 * exception on the way leaves it as it was.
 */
#include "nurbs/surfaces/krtrimloopfix.h"

#include "misc/krkrshapedepotexception.h"
#include "nurbs/surfaces/krtrimlooppath.h"

namespace {

std::vector<kit::Curve> GetCurves(const krCurvArray& curves) {
  if (curves.Size() == 0) throw misc::krException(0, L"At least one curve is needed to creat a triming loop");
  std::vector<kit::Curve> result;
  for (size_t i = 0; i < curves.Size(); ++i) {
    const krCurveInt& curve = curves.GetInt().GetAt(i);
    if (curve.GetSpaceModel() != krCurveSpace::parameterUV) throw krKRShapeDepotException(2096);
    if (!curve.GetCurve()) throw krKRShapeDepotException(2084);
    result.push_back(*curve.GetCurve());
  }
  return result;
}

void CheckSurface(const krSurface& surface) {
  if (surface.IsTrimmed()) throw misc::krException(0, L"Please pass an untrimmed surface");
}

// The slack of 1e-12 keeps rounding in a loop that runs along the border from counting as leaving
// the surface.
bool IsOutside(const kit::Interval& range, double low, double high) {
  return low < range.low - 1e-12 || high > range.high + 1e-12;
}

}  // namespace

krTrimLoop krTrimLoopFix::All(krSurface& surface, const krCurvArray& curves, double tolerance) {
  return All(surface, curves, {}, tolerance).front();
}

std::vector<krTrimLoop> krTrimLoopFix::All(krSurface& surface, const krCurvArray& outerCurves,
                                           const std::vector<krCurvArray>& innerCurves, double tolerance) {
  // This call also rejects a trimmed surface, before the inner curves are looked at.
  std::vector<krTrimLoop> loops{Gaps(surface, outerCurves, tolerance)};
  const kit::Surface& native = surface.GetInt().GetNativeSurface();
  for (const krCurvArray& curves : innerCurves) {
    kit::Curve inner = JoinTrimLoop(native, GetCurves(curves), tolerance);
    // An inner loop may be given in another period: with a period of 1 and an outer loop from 0 to
    // 1, one around 2.4 goes to 0.4.
    MoveToOuterLoop(native, inner, *loops[0].GetInt().GetCurve().GetCurve());
    loops.push_back(MakeTrimLoop(std::move(inner)));
  }
  LoopOverlappingNaturalBoundingLoop(surface, loops[0], tolerance);
  return loops;
}

krTrimLoop krTrimLoopFix::Gaps(const krSurface& surface, const krCurvArray& curves, double tolerance) {
  const std::vector<kit::Curve> parts = GetCurves(curves);
  CheckSurface(surface);
  return MakeTrimLoop(JoinTrimLoop(surface.GetInt().GetNativeSurface(), parts, tolerance));
}

void krTrimLoopFix::LoopOverlappingNaturalBoundingLoop(krSurface& surface, krTrimLoop& loop,
                                                       double tolerance) {
  krSurfaceInt fitted = surface.GetInt();
  loop.GetInt().GetCurve();  // raises for a loop without one
  // This box is drawn around the control points, so it may be larger than the curve itself.
  const cadcam::kr2dBoundingBox<double> box = loop.GetInt().GetCurveBox();
  bool isOutsideU = IsOutside({fitted.GetMinU(), fitted.GetMaxU()}, box.min.x, box.max.x);
  bool isOutsideV = IsOutside({fitted.GetMinV(), fitted.GetMaxV()}, box.min.y, box.max.y);
  const bool isClosedU = fitted.IsPeriodicOnU(), isClosedV = fitted.IsPeriodicOnV();
  // A loop from 0.8 to 1.3 on a closed domain from 0 to 1 is outside at first. The surface is
  // extended to take it in, and further down narrowed to 0.8 to 1.3.
  if (isOutsideU && isClosedU) {
    fitted.ExtendU(box.min.x, box.max.x);
    isOutsideU = false;
  }
  if (isOutsideV && isClosedV) {
    fitted.ExtendV(box.min.y, box.max.y);
    isOutsideV = false;
  }
  // Both directions have to fit before anything is narrowed. If one is open and the loop leaves
  // it, the loop is cut instead, and the surface keeps its extension in the other direction.
  if (!isOutsideU && !isOutsideV) {
    fitted.NarrowURange(box.min.x, box.max.x);
    fitted.NarrowVRange(box.min.y, box.max.y);
  } else {
    krTrimLoopInt cut = loop.GetInt();
    cut.TrimToSurfaceBounds(fitted.GetNativeSurface(), tolerance);
    loop = krTrimLoop(cut);
  }
  surface = krSurface(fitted);
}
