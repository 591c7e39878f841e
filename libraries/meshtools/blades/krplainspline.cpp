/*
 * Evaluates a surface from two splines over the same parameters, one for points and one for
 * normals. Fields that weren't asked for keep what they held before.
 */
#include "meshtools/blades/krplainspline.h"

namespace meshtools {

void krPlainSpline::Evaluate(double u, double v, uint32_t wanted, krSplinePlace& place) const {
  KR_ASSERT(IsEvaluationValid(u, v));
  place.point = points_->Evaluate(u, v);
  if (wanted & kFirstDerivatives) {
    place.du = points_->Evaluate(u, v, 1, 0);
    place.dv = points_->Evaluate(u, v, 0, 1);
  }
  if (wanted & kSecondDerivatives) {
    place.duv = points_->Evaluate(u, v, 1, 1);
    place.duu = points_->Evaluate(u, v, 2, 0);
    place.dvv = points_->Evaluate(u, v, 0, 2);
  }
  // Blending shortens normals and the grid may hold any length, so the result is scaled to 1 here.
  if (wanted & kNormal) place.normal = normals_->Evaluate(u, v).Normalized();
}

}  // namespace meshtools
